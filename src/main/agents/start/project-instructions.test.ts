import { symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { writeFiles } from '../../../../test/builders/files'
import { temporaryFolder } from '../../../../test/builders/temporary-folder'
import { readProjectInstructions } from './project-instructions'

it('follows imports of documents inside the project, and of nothing else', () => {
  const outside = temporaryFolder()
  const project = temporaryFolder()
  writeFiles(outside, { 'secret.md': 'SECRET' })
  writeFiles(project, {
    'CLAUDE.md': `Main. @docs/style.md @docs/link.md @${outside}/secret.md @../secret.md @~/secret.md @.env\n\`@docs/code.md\``,
    'docs/style.md': 'Style. @more.md @../CLAUDE.md',
    'docs/more.md': 'More.',
    'docs/code.md': 'SECRET',
    '.env': 'SECRET',
    '.claude/rules/all.md': 'Rule.',
    '.claude/rules/some.md': '---\npaths: src/**\n---\nSECRET',
    'AGENTS.md': 'For OpenCode. @docs/style.md',
  })
  symlinkSync(join(outside, 'secret.md'), join(project, 'docs/link.md'))

  const text = readProjectInstructions(project, 'claude')
  expect(text.match(/Main|Style|More|Rule|SECRET/g)).toEqual(['Main', 'Style', 'More', 'Rule'])
  expect(readProjectInstructions(project, 'opencode')).toMatch(/For OpenCode\. @docs\/style\.md$/)
})
