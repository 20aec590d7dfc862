import { join } from 'node:path'
import { expect, it } from 'vitest'
import { writeFiles } from '../../../../test/builders/files'
import { temporaryFolder } from '../../../../test/builders/temporary-folder'
import { resolveCommand, splitAtTemplates } from './command-file'

it('shows a prompt as its own text and the templates in it', () => {
  const [resources, ivra] = [temporaryFolder(), temporaryFolder()]
  const plan = { id: 'work.plan', name: 'Plan', category: 'extension', description: 'How to plan.' }
  const manifest = { type: 'root', children: [{ type: 'step' }, { type: 'template', file: 'plan.md', ...plan }] }
  writeFiles(resources, {
    'ivra/templates/manifest.json': JSON.stringify(manifest),
    'ivra/templates/plan.md': '\nPlan first.\n',
    'ivra/templates/commit.md': 'Stock',
  })
  writeFiles(ivra, { 'custom/templates/commit.md': 'Own' })

  const unlisted = (file: string) => ({
    type: 'template',
    id: file,
    name: file,
    file,
    category: 'opinion',
    description: '',
  })
  expect(
    splitAtTemplates('`@templates/plan.md` Then:\n`@templates/commit.md``@templates/none.md`.', ivra, resources),
  ).toEqual([
    { type: 'template', file: 'plan.md', content: 'Plan first.', source: 'stock', ...plan },
    { type: 'chrome', content: ' Then:\n' },
    { ...unlisted('commit.md'), content: 'Own', source: 'custom' },
    { ...unlisted('none.md'), content: '', source: 'stock' },
    { type: 'chrome', content: '.' },
  ])
})

it("prefers a project's own prompt for a command, then one on trial", () => {
  const [resources, ivra] = [temporaryFolder(), temporaryFolder()]
  const pathOf = (name: string) => resolveCommand(ivra, resources, name)
  writeFiles(resources, { 'ivra/commands/work.md': '', 'ivra/globals.md': '' })
  expect(pathOf('work')).toBe(join(resources, 'ivra', 'commands', 'work.md'))
  writeFiles(resources, { 'ivra/beta_2/commands/work.md': '' })
  expect(pathOf('work')).toBe(join(resources, 'ivra', 'beta_2', 'commands', 'work.md'))
  writeFiles(ivra, { 'commands/custom/work.md': '' })
  expect(pathOf('work')).toBe(join(ivra, 'commands', 'custom', 'work.md'))
  expect(pathOf('../globals')).toBeUndefined()
})
