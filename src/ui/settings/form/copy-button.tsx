/*
 * Copies `text` on a click and confirms it with a check mark and "Copied!" for two seconds, while
 * the `aria-label` stays the same; empty text disables it.
 */
import { useClipboard } from '@mantine/hooks'
import { IconButton } from '@ui/shell'
import { Check, Copy } from 'lucide-react'

export const COPIED_FOR_MS = 2000

export function CopyButton({ text, label, tooltip = label }: { text: string; label: string; tooltip?: string }) {
  const { copied, copy } = useClipboard({ timeout: COPIED_FOR_MS })
  return (
    <IconButton
      icon={copied ? Check : Copy}
      label={copied ? 'Copied!' : tooltip}
      aria-label={label}
      size="xs"
      disabled={!text}
      onClick={() => copy(text)}
    />
  )
}
