import { Button, Text, Tooltip } from '@mantine/core'

interface Props {
  /** Missing where the service has one host only. */
  host?: string
  username?: string
  accountId?: string
  /** How the account is connected: "Personal Access Token". */
  via: string
  onDisconnect?: () => void
}

export function ConnectedAccount({ host, username, accountId, via, onDisconnect }: Props) {
  return (
    <>
      <Text>
        Connected {host && `to ${host} `}as{' '}
        <Tooltip label={accountId || 'No account ID'}>
          <Text span fw={600}>
            {username || 'unknown'}
          </Text>
        </Tooltip>{' '}
        via {via}
      </Text>
      {onDisconnect && (
        <Button variant="default" fullWidth onClick={onDisconnect}>
          Disconnect
        </Button>
      )}
    </>
  )
}
