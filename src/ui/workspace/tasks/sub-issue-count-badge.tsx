/*
 * Shows the number of sub-issues as a small badge and spells it out for the tooltip and screen
 * readers.
 */
import { Badge } from '@mantine/core'

/** Nothing for an epic without sub-issues. */
export function SubIssueCountBadge({ count }: { count: number | undefined }) {
  if (!count || count < 0) return null
  const label = count === 1 ? '1 sub-issue' : `${count} sub-issues`
  return (
    <Badge size="sm" color="gray" flex="none" title={label} aria-label={label}>
      {count}
    </Badge>
  )
}
