/*
 * Shows a connected account as one sentence, with a button to disconnect if the caller passes a
 * handler. It keeps no state; both credential forms render it in place of their fields.
 */
import { Button, Text, Tooltip } from '@mantine/core'
import { CircleCheck } from 'lucide-react'
import styles from './credentials.module.css'

interface Props {
  /** Missing where the service has one host only. */
  host?: string
  /**
   * An absent or empty name is shown as "unknown".
   */
  username?: string
  /**
   * Appears only in the tooltip on the name; an absent or empty one gives "No account ID".
   */
  accountId?: string
  /** The account's way of signing in, such as "Personal Access Token". */
  via: string
  /**
   * Without it the account is shown for reading only, with no button.
   */
  onDisconnect?: () => void
}

export function ConnectedAccount({ host, username, accountId, via, onDisconnect }: Props) {
  return (
    <div className={styles.form}>
      <div className={styles.connected} role="status">
        <CircleCheck size={15} aria-hidden />
        <Text>
          Connected {host && `to ${host} `}as{' '}
          <Tooltip label={accountId || 'No account ID'}>
            <Text span fw={600}>
              {username || 'unknown'}
            </Text>
          </Tooltip>{' '}
          via {via}
        </Text>
      </div>
      {onDisconnect && (
        <Button variant="default" fullWidth onClick={onDisconnect}>
          Disconnect
        </Button>
      )}
    </div>
  )
}
