/** Lower-case ASCII letters, digits and single hyphens; empty when the text has nothing of the kind. */
export function slugify(text: string): string {
  return text
    .normalize('NFKD') // "é" becomes "e" and an accent.
    .replace(/\p{Mark}/gu, '')
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
}

/** A slug of at most `limit` characters, for a part of a branch's name. */
export function slugifyBranchPart(text: string, limit: number): string {
  return slugify(text).slice(0, limit).replace(/-$/, '')
}
