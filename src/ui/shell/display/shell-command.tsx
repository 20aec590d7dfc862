import { ActionIcon, Tooltip } from '@mantine/core'
import { useClipboard } from '@mantine/hooks'
import { Check, Copy } from 'lucide-react'
import styles from './shell-command.module.css'

/** A command that the user runs in a terminal, with a button to copy it. */
export function ShellCommand({ text, label = 'Copy command' }: { text: string; label?: string }) {
  const { copied, copy } = useClipboard({ timeout: 1500 })
  return (
    <span className={styles.command}>
      <code>{text}</code>
      <Tooltip label={copied ? 'Copied' : 'Copy'} openDelay={0}>
        <ActionIcon variant="subtle" color="gray" aria-label={label} onClick={() => copy(text)}>
          {copied ? <Check size={14} color="var(--mantine-color-success)" /> : <Copy size={14} />}
        </ActionIcon>
      </Tooltip>
    </span>
  )
}
