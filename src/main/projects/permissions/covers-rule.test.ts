import { expect, it } from 'vitest'
import { coversRule } from './covers-rule'

it.each([
  ['Bash(pnpm *)', 'Bash(pnpm test:*)', true],
  ['Bash(pnpm *)', 'Bash(pnpm install)', true],
  ['Bash(make test *)', 'Bash(make test)', true],
  ['Bash(make test)', 'Bash(make test *)', false],
  ['Bash(pnpm *)', 'Bash(pnpmx test)', false],
  ['Bash(pnpm *)', 'Bash(pnpm test; rm x)', false],
  ['Bash(git * main)', 'Bash(git push main)', false],
  ['WebFetch', 'WebFetch(domain:example.com)', true],
  ['mcp__github__*', 'mcp__github__star', true],
  ['mcp__github__*', 'mcp__gitlab__star', false],
  ['Read(src/*)', 'Read(src/a/b)', false],
])('%s covers %s: %s', (wide, narrow, isCovered) => {
  expect(coversRule(wide, narrow)).toBe(isCovered)
})
