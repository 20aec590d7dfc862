import { rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { create, toJsonString } from '@bufbuild/protobuf'
import { buildDefaultWorkflow } from '@main/projects/workflow/default-workflow'
import { OwnerType, TrackerConfigSchema, WorkflowSchemaSchema } from '@shared/schema/havrindel/v2/workflow_pb'
import { beforeAll, expect, it } from 'vitest'
import { bash, ivra } from './builders/agent-script'
import { findClaudeCode } from './builders/claude-code'
import { readFiles } from './builders/files'
import { startGitHubWithPulls } from './builders/github-pulls-stand-in'
import { openProject, publish, setUpProject } from './builders/hosted-project'
import { startModelServer } from './builders/model-server'
import { createPlace, installClaudeCode, startProgram } from './builders/program'
import { createRepository } from './builders/repository'
import { reload } from './builders/terminal'

beforeAll(async () => void (await findClaudeCode()), 600_000)

const PULL_REQUEST = 'ISSUE-1 - Raise the price #2'
const FAILURE = 'Pull request "Raise the price" could not be created 3 tests failed'

/** What the window can say about the task, whether it is true or not. */
const CLAIMS = [
  ...['· Raised the price', '· Interrupted', 'price.txt +2 −1', 'No uncommitted changes'],
  ...[FAILURE, PULL_REQUEST, 'Closed on GitHub: issue #1'],
]

it('tells one story in the window, in git, on GitHub and in the transcript of the agent', async () => {
  const model = await startModelServer(async function* () {
    yield bash('echo two > price.txt && git add price.txt && echo euros >> price.txt')
    yield* ivra('im_finished_ivra', { status_message: 'Raised the price' })
    return 'Finished'
  })
  const host = await startGitHubWithPulls()
  const workflow = buildDefaultWorkflow('Shop', 'main')
  const owner = { name: 'acme', type: OwnerType.ORGANIZATION }
  workflow.tracker = create(TrackerConfigSchema, { provider: 'github', owner, repo: 'shop', projectNumber: 7 })
  const files = { 'price.txt': 'one\n', '.ivra/workflows.json': toJsonString(WorkflowSchemaSchema, workflow) }
  const { path, git } = await createRepository(files)
  publish({ git }, host)
  const place = createPlace()
  await installClaudeCode(place, model.url)
  const first = await startProgram(place)
  const start = await first.window('/startup')
  await setUpProject(start, path, { github: host.credential })
  let page = await openProject(start, path, first)

  /** In all worktrees, without the index lock that Ivra may need. */
  function readUncommitted() {
    const worktrees = git('worktree', 'list', '--porcelain').match(/(?<=^worktree ).+/gm) ?? []
    const diff = ['diff', '--numstat', 'HEAD', 'price.txt']
    return worktrees.map((worktree) => git('--no-optional-locks', '-C', worktree, ...diff)).join('')
  }
  async function look() {
    const text = (await page.locator('body').innerText()).replace(/\s+/g, ' ')
    const transcripts = Object.values(readFiles(join(place.home, '.claude', 'projects'))).join('\n')
    return {
      window: CLAIMS.filter((claim) => text.includes(claim)),
      uncommitted: readUncommitted(),
      issues: host.issues.map(({ title, state }) => `${title}: ${state}`),
      pullRequests: host.hosted.pulls.map(({ title, number }) => `${title} #${number}`),
      agent: /"status_message":"([^"]+)/.exec(transcripts)?.[1],
    }
  }
  const story = () => expect.poll(look, { timeout: 30_000 })
  async function createPullRequest(label = 'Issue title') {
    await page.getByRole('button', { name: 'Create PR' }).click()
    await page.getByRole('textbox', { name: label }).fill('Raise the price')
    await page.keyboard.press('Enter')
  }

  await page.getByRole('textbox', { name: 'Task' }).fill('Raise the price')
  await page.keyboard.press('Enter')
  const agent = 'Raised the price'
  const window = [`· ${agent}`]
  const changed = { uncommitted: '2\t1\tprice.txt', issues: [], pullRequests: [], agent }
  await story().toEqual({ ...changed, window: [...window, 'price.txt +2 −1'] })

  // The hook fails after the dialog was closed.
  const hook = join(path, '.git', 'hooks', 'pre-push')
  const script = `until [ -e '${hook}-goes-on' ]; do sleep 0.1; done; echo 3 tests failed >&2; exit 1`
  writeFileSync(hook, `#!/bin/sh\n${script}\n`, { mode: 0o755 })
  await createPullRequest()
  await page.getByRole('button', { name: 'Close dialog' }).click()
  writeFileSync(`${hook}-goes-on`, '')
  const committed = { uncommitted: '', issues: ['Raise the price: OPEN'], pullRequests: [], agent }
  await story().toEqual({ ...committed, window: [...window, 'No uncommitted changes', FAILURE] })

  first.program.kill('SIGINT')
  await first.exited
  page = await (await startProgram(place)).window('/repository/')
  await story().toEqual({ ...committed, window: [...window, 'No uncommitted changes'] })

  rmSync(hook)
  await createPullRequest('Pull request title') // The first attempt has made the issue.
  const published = { ...committed, pullRequests: [PULL_REQUEST] }
  await story().toEqual({ ...published, window: [...window, PULL_REQUEST] })

  // A colleague closes the issue.
  for (const issue of host.issues) issue.state = 'CLOSED'
  await reload(page)
  const closed = { ...published, issues: ['Raise the price: CLOSED'] }
  await story().toEqual({ ...closed, window: [...window, PULL_REQUEST, 'Closed on GitHub: issue #1'] })
}, 120_000)
