import { expect, it } from 'vitest'
import { slugify, slugifyBranchPart } from './slugify'

it.each([
  { text: 'Jane Doe', slug: 'jane-doe' },
  { text: '  Zoë_Müller (42)! ', slug: 'zoe-muller-42' },
  { text: '張偉', slug: '' },
])('makes "$slug" of "$text"', ({ text, slug }) => {
  expect(slugify(text)).toBe(slug)
})

it('leaves no hyphen where a slug is cut', () => {
  expect(slugifyBranchPart('Fix the login', 8)).toBe('fix-the')
})
