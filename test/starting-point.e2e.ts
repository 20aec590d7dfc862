import { execFileSync } from 'node:child_process'
import { rmSync, symlinkSync } from 'node:fs'
import { create, toJsonString } from '@bufbuild/protobuf'
import { buildDefaultWorkflow } from '@main/projects/workflow/default-workflow'
import { OwnerType, TrackerConfigSchema, WorkflowSchemaSchema } from '@shared/schema/havrindel/v2/workflow_pb'
import { beforeAll, expect, it } from 'vitest'
import { bash, board, ivra, move, type Steps } from './builders/agent-script'
import { findClaudeCode } from './builders/claude-code'
import { writeFiles } from './builders/files'
import { startGitHubWithPulls } from './builders/github-pulls-stand-in'
import { openProject, publish, setUpProject } from './builders/hosted-project'
import { startModelServer, type Turn } from './builders/model-server'
import { createPlace, installClaudeCode, startProgram } from './builders/program'
import { createRepository } from './builders/repository'

beforeAll(async () => void (await findClaudeCode()), 600_000)

/** Leaves a commit, a link in place of a folder, and the files of the submodule behind. */
async function* abandon(): Steps {
  const worktree = (yield bash('git rev-parse --show-toplevel')).trim()
  yield { tool: 'Write', input: { file_path: `${worktree}/abandoned.txt`, content: 'Old' } }
  yield bash('git add abandoned.txt && git commit -m Abandoned')
  // An agent would have to ask the user for these.
  const git = ['-C', worktree, '-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'update', '--init']
  execFileSync('git', git, { stdio: 'pipe' })
  rmSync(`${worktree}/docs`, { recursive: true })
  symlinkSync('lib', `${worktree}/docs`)
  yield* move(1, 'In Review', { end_session: true })
  return 'Given up'
}

async function* work({ issue, issueKey, taskBranch }: ReturnType<typeof JSON.parse>, onStarted: () => void): Steps {
  const claim = { issue_number: issue.number, expected_status: issue.status, new_status: 'In Progress' }
  yield* ivra('check_and_set_status', { ...board, items: [claim] })
  onStarted()
  yield { tool: 'Write', input: { file_path: 'greeting.txt', content: 'Hello' } }
  yield bash('git add --all && git commit -m "feat: greet"')
  yield* ivra('sync_upstream', { has_remotes: true })
  yield { tool: 'Write', input: { file_path: 'docs/greeting.txt', content: 'Say hello.' } }
  yield bash('git add --all && git commit -m "docs: greet"')
  const pr = { pr_title: `${issueKey} - Greeting`, pr_head: taskBranch, pr_body: `Closes #${issue.number}` }
  yield* ivra('submit_work', { issue_number: issue.number, ...pr, handoff_body: 'Ready', status: 'AI Review' })
  return 'Finished'
}

it("merges what the review showed, although the host failed at the start and the tab's last task was abandoned", async () => {
  const host = await startGitHubWithPulls({ statuses: ['To Do', 'In Progress', 'AI Review', 'In Review', 'Done'] })
  const { hosted } = host
  const [abandoned, greeting] = [host.addIssue({ title: 'Old' }), host.addIssue({ title: 'Greeting', labels: [] })]
  let reviewed = ''
  const model = await startModelServer(async function* ({ prompt }: Turn) {
    const [, route = '', number = '', rest = ''] = /^\[route:([\w-]+)] (\w+)\s?(.*)/m.exec(prompt) ?? []
    if (route === 'work' && number === '1') return yield* abandon()
    // From now on the host answers again.
    if (route === 'work') return yield* work(JSON.parse(rest), () => void hosted.serve(host, host.tokens))
    if (route !== 'review') return 'Have a look'
    reviewed = JSON.parse(rest).prDiff.trim()
    yield* move(2, 'In Review', { end_session: true })
    return 'Good'
  })

  const library = await createRepository({ 'lib.txt': '1' })
  const workflow = buildDefaultWorkflow('Shop', 'main')
  const tracker = { provider: 'github', owner: { name: 'acme', type: OwnerType.ORGANIZATION }, repo: 'shop' }
  workflow.tracker = create(TrackerConfigSchema, { ...tracker, projectNumber: 7, label: 'ivra' })
  const repository = await createRepository({
    '.ivra/workflows.json': toJsonString(WorkflowSchemaSchema, workflow),
    'docs/a.txt': 'Manual',
  })
  const { git } = repository
  git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', library.path, 'lib')
  git('commit', '--quiet', '--message', 'Use the library')
  publish(repository, host)

  const place = createPlace()
  await installClaudeCode(place, model.url)
  const program = await startProgram(place)
  const start = await program.window('/startup')
  await setUpProject(start, repository.path, { github: host.credential })
  await repository.commit('private', { 'secret.txt': 'Mine' })
  writeFiles(repository.path, { 'docs/a.txt': 'Draft' })
  const readCheckout = () => ({
    files: git('status', '--porcelain', '--branch', '--untracked-files=all'),
    commits: git('rev-parse', 'main', 'private', 'HEAD'),
    submodule: git('-C', 'lib', 'rev-parse', 'HEAD'),
  })
  const checkout = readCheckout()
  const page = await openProject(start, repository.path, program)

  const until = (read: () => unknown) => expect.poll(read, { timeout: 150_000, interval: 200 })
  await until(() => abandoned.status).toBe('In Review')
  // Meanwhile a colleague takes a new version of the library.
  await library.commit('main', { 'lib.txt': '2' })
  hosted.git('read-tree', 'main')
  hosted.git('update-index', '--cacheinfo', `160000,${library.git('rev-parse', 'HEAD')},lib`)
  const base = hosted.writeCommit(hosted.git('write-tree'), ['main'], 'New library')
  hosted.setBranch('main', base)
  host.mount('/acme/shop.git/', (_, response) => response.writeHead(503).end())

  await page.getByRole('button', { name: 'Board', exact: true }).click()
  const press = async (name: string) => {
    const card = page.getByRole('main').locator('[data-card="issue-2"]')
    await card.hover()
    await card.getByRole('button', { name }).click()
  }
  await press('Start')
  await until(() => greeting.status).toBe('In Review')
  await press('Review')
  await page.getByText('Have a look', { exact: true }).first().waitFor({ timeout: 150_000 })
  await page.getByRole('button', { name: 'Merge', exact: true }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Merge', exact: true }).click()
  await until(() => greeting.status).toBe('Done')

  expect(hosted.git('diff', '--name-only', base, 'main').split('\n')).toEqual(['docs/greeting.txt', 'greeting.txt'])
  expect(hosted.git('diff', base, 'main')).toBe(reviewed)
  expect(readCheckout()).toEqual(checkout)
}, 400_000)
