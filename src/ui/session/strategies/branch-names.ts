import { slugify } from '@shared/slugify'

export function slugifyBranchPart(text: string, limit = 40): string {
  return slugify(text).slice(0, limit).replace(/-$/, '')
}

export function randomHexSuffix(): string {
  const [value = 0] = crypto.getRandomValues(new Uint16Array(1))
  return value.toString(16).padStart(4, '0')
}
