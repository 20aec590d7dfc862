import { symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { create } from '@bufbuild/protobuf'
import { callsOf, registerService, ServiceRegistry } from '@main/core/calls/service-registry'
import { CredentialService, GetCredentialsResponseSchema } from '@shared/schema/havrindel/v1/credential_pb'
import { CheckReadinessResponseSchema, ReadinessService } from '@shared/schema/havrindel/v1/readiness_pb'
import { GetIvraCommandPromptRequestSchema, IvraDirectoryService } from '@shared/schema/havrindel/v2/ivra_directory_pb'
import { expect, it } from 'vitest'
import { openTestDatabase } from '../../../../test/builders/database'
import { writeFiles } from '../../../../test/builders/files'
import { connectProviders } from '../../../../test/builders/providers'
import { createRepository } from '../../../../test/builders/repository'
import { temporaryFolder } from '../../../../test/builders/temporary-folder'
import { assertPromptExists } from './command-prompt'
import { registerIvraDirectoryService } from './ivra-directory-service'

const WORKFLOW = JSON.stringify({
  tracker: { provider: 'local' },
  statuses: [
    { id: 'todo', name: 'To Do' },
    { id: 'done', name: 'Done' },
  ],
  commands: { work: { transitions: [{ on: 'submit', from: 'todo', to: 'done' }] } },
})

/** A project with one tab whose agent works in `project.path`. */
async function createProject() {
  const [project, resourcesPath, connection] = [await createRepository(), temporaryFolder(), await openTestDatabase()]
  writeFiles(project.path, { '.ivra/workflows.json': WORKFLOW })
  writeFiles(resourcesPath, { 'ivra/globals.md': 'Be kind.', 'ivra/commands/work.md': 'Work.' })
  connection.run(
    "INSERT INTO repositories (id, name, directory_path, vcs_username) VALUES ('p', 'shop', ?, 'anna')",
    project.path,
  )
  connection.run(
    `INSERT INTO repository_window_tab (id, repository_window_id, name, type, worktree_path, base_branch)
     VALUES ('t', 'p', 'one', 'WORKTREE', '/tree', 'anna-b/swift/otter')`,
  )

  const registry = new ServiceRegistry()
  registerIvraDirectoryService(registry, {
    ...connectProviders(registry, connection),
    resourcesPath,
    connection,
    seedLocalTracker() {},
  })
  const prompt = async (request: { commandName?: string; tabId?: string; [field: string]: unknown }) => {
    const message = create(GetIvraCommandPromptRequestSchema, { directoryPath: project.path, ...request })
    return callsOf(registry, IvraDirectoryService).getIvraCommandPrompt(message)
  }
  return { project, resourcesPath, connection, registry, prompt }
}

const TRANSITIONS = `## Resolved Transitions

\`\`\`json
{
  "submit": {
    "to": "Done",
    "from": "To Do"
  }
}
\`\`\``

it('tells an agent who it is, how the project works and what to do', async () => {
  const { project, registry, prompt } = await createProject()
  project.git('remote', 'add', 'origin', 'https://git.acme.example/acme/shop.git')
  writeFiles(project.path, { '.ivra/guardrails/style.yml': '' })
  registerService(registry, CredentialService, {
    getCredentials: async () =>
      create(GetCredentialsResponseSchema, {
        credentials: { providers: { gitlab: { baseUrl: 'https://git.acme.example', token: 'secret' } } },
      }),
  })
  registerService(registry, ReadinessService, {
    checkReadiness: async () =>
      create(CheckReadinessResponseSchema, { result: { openCode: { installed: true }, git: { installed: true } } }),
  })

  expect(await prompt({ commandName: 'work', tabId: 't', issueId: 7 })).toMatchObject({
    prompt: `### Pre-resolved Identity

The following values were resolved by the application at prompt assembly time.
Do NOT run shell commands to re-derive them — use these values directly.

- \`IS_WORKTREE\` = \`true\`
- \`CURRENT_HUMAN\` = \`anna\`
- \`CURRENT_AGENT\` = \`swift/otter\`
- \`AGENT_ID\` = \`anna-b/swift/otter\`
- \`AGENT_BRANCH\` = \`anna-b/swift/otter\`
- \`ISSUE_ID\` = \`7\`
- \`CAPABILITY_LEVEL\` = \`GUARDRAILS\`
- \`HAS_REMOTES\` = \`true\`
- \`SCM_PROVIDER\` = \`gitlab\`
- \`PR_ISSUE_LINE\` = \`Ivra-Issue: ISSUE-<issue number>\`
- \`BASE_BRANCH\` = \`main\`
- \`BASE_REF\` = \`origin/main\`
- \`HAS_GUARDRAILS\` = \`true\`
- \`AGENT_ATTRIBUTION\` = \`true\`


Be kind.

## Project Workflows Config (workflows.json)

\`\`\`json
${WORKFLOW}
\`\`\`

${TRANSITIONS}

Work.`,
  })
})

it('names an agent without a branch by its role, and asks it not to sign when the user wants that', async () => {
  const { connection, prompt } = await createProject()
  connection.run(
    `UPDATE repository_window_tab SET type = 'TERMINAL', base_branch = NULL, sort_order = 1, repository_window_tab_role_id =
     (SELECT id FROM repository_window_tab_role WHERE name = 'reviewer')`,
  )
  connection.run("INSERT INTO settings (id, agent_attribution) VALUES ('s', 0)")

  // Neither accounts nor readiness can be asked here, which leaves out the capability level alone.
  const { prompt: text } = await prompt({ tabId: 't' })

  expect(text.match(/`(\w+)` = `(.*)`/g)?.map((line) => line.replaceAll('`', ''))).toEqual([
    'IS_WORKTREE = false',
    'CURRENT_HUMAN = anna',
    'CURRENT_AGENT = reviewer-2',
    'AGENT_ID = anna/reviewer-2',
    'AGENT_BRANCH = ',
    'HAS_REMOTES = false',
    'SCM_PROVIDER = local',
    'PR_ISSUE_LINE = Closes #<issue number>',
    'HAS_GUARDRAILS = false',
    'AGENT_ATTRIBUTION = false',
  ])
  expect(text).toContain('\n\n## Agent Attribution Override\n\n')
})

it("tells an agent the project's workflow, not the one that its worktree began with", async () => {
  const { prompt } = await createProject()
  const directoryPath = temporaryFolder()
  writeFiles(directoryPath, { '.ivra/workflows.json': WORKFLOW.replace('"Done"', '"Closed"') })
  expect((await prompt({ directoryPath, tabId: 't', commandName: 'work' })).prompt).toContain(TRANSITIONS)
})

it('takes the prompt of a custom workflow from the project while the worktree lacks it, and refuses a missing one', async () => {
  const { project, resourcesPath, connection, prompt } = await createProject()
  const directoryPath = temporaryFolder()
  writeFiles(directoryPath, { '.ivra/commands/custom/triage.md': 'Committed triage', 'secret.md': 'SECRET' })
  writeFiles(project.path, {
    '.ivra/commands/custom/triage.md': 'Edited triage',
    '.ivra/commands/custom/work.md': 'Edited work',
    '.ivra/commands/custom/release.md': 'Release: `@templates/steps.md`',
    '.ivra/custom/templates/steps.md': 'Tag it',
  })
  symlinkSync(join(directoryPath, 'secret.md'), join(project.path, '.ivra/commands/custom/link.md'))
  const textOf = async (commandName: string) =>
    (await prompt({ directoryPath, tabId: 't', commandName, forwardMode: true })).prompt.split('\n').at(-1)

  expect([await textOf('triage'), await textOf('work'), await textOf('release')]).toEqual([
    'Committed triage',
    'Work.',
    'Release: Tag it',
  ])
  const check = (name: string) => () =>
    assertPromptExists({ connection, resourcesPath }, { tabId: 't', directoryPath, commandPath: `commands/${name}.md` })
  for (const name of ['custom/triage', 'custom/release', 'work']) expect(check(name)).not.toThrow()
  for (const name of ['link', 'none']) {
    expect(check(`custom/${name}`)).toThrow(`The prompt .ivra/commands/custom/${name}.md does not exist`)
  }
})

it('repeats to a running session only what its new command needs', async () => {
  const { prompt } = await createProject()
  expect(await prompt({ commandName: 'work', forwardMode: true })).toMatchObject({ prompt: `${TRANSITIONS}\n\nWork.` })
  expect(await prompt({ commandName: 'unknown', forwardMode: true })).toMatchObject({
    prompt: '',
    resolvedCommandPath: '',
  })
})

it("puts references and templates into a project's own command, but nothing from outside their folders", async () => {
  const { project, resourcesPath, prompt } = await createProject()
  writeFiles(resourcesPath, {
    'ivra/references/board.md': 'See `@templates/plan.md`.',
    'ivra/templates/plan.md': '\nStock plan\n',
    'ivra/templates/empty.md': 'Not this',
    'ivra/templates/commit.md': 'Co-Authored-By: Claude <noreply@anthropic.com>',
  })
  writeFiles(project.path, {
    'secret.md': 'SECRET',
    '.ivra/custom/templates/empty.md': '',
    '.ivra/commands/custom/work.md': [
      '`@references/board.md` `@references/none.md` `@references/../globals.md`',
      '[`@templates/empty.md`] [`@templates/none.md`] [`@templates/../../../secret.md`] [`@templates/link.md`]',
      '`@templates/commit.md`',
    ].join('\n'),
  })
  symlinkSync(join(project.path, 'secret.md'), join(project.path, '.ivra/custom/templates/link.md'))

  const answer = await prompt({ commandName: 'work', forwardMode: true, runtime: 'codex' })

  expect(answer.resolvedCommandPath).toBe(join('.ivra', 'commands', 'custom', 'work.md'))
  expect(answer.prompt.replace(`${TRANSITIONS}\n\n`, '')).toMatch(`<reference name="board.md">
See Stock plan.
</reference> \`@references/none.md\` \`@references/../globals.md\`
[] [] [] []
Co-Authored-By: Codex <noreply@openai.com>

## Codex Runtime Guidance
`)
  expect(await prompt({ commandName: '../../../secret', forwardMode: true })).toMatchObject({ prompt: '' })
})
