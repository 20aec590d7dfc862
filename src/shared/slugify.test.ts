import { expect, it } from 'vitest'
import { slugify } from './slugify'

it.each([
  { text: 'Jane Doe', slug: 'jane-doe' },
  { text: '  Zoë_Müller (42)! ', slug: 'zoe-muller-42' },
  { text: '張偉', slug: '' },
])('makes "$slug" of "$text"', ({ text, slug }) => {
  expect(slugify(text)).toBe(slug)
})
