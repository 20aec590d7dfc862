import { slugify } from '@shared/slugify'

const MAX_SLUG_LENGTH = 40

export function slugifyBranchPart(text: string): string {
  return slugify(text).slice(0, MAX_SLUG_LENGTH).replace(/-$/, '')
}

export function randomHexSuffix(): string {
  const [value = 0] = crypto.getRandomValues(new Uint16Array(1))
  return value.toString(16).padStart(4, '0')
}
