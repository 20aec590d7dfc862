import type { Issue } from './issues'

/** Number of the epic whose branch an issue's work starts from and is merged into. */
export function epicNumberOf({ key, parent_id, parent_number, body }: Issue): number | undefined {
  // Without a number, the parent belongs to another project. The text would then name one of that project's issues.
  if (parent_id || parent_number) return parent_number
  // Other keys than the tracker's own are issues of another project, or none at all, as in "part of UTF-8".
  const prefix = key.replace(/\d+$/, '')
  const digits = new RegExp(`\\bPart of\\s+(?:#|${prefix})(\\d+)\\b`, 'i').exec(body)?.[1]
  return digits ? Number(digits) : undefined
}
