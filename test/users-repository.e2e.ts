import { join } from 'node:path'
import { syncIvraDirectory } from '@main/projects/workflow'
import { CredentialService } from '@shared/schema/havrindel/v1/credential_pb'
import type { Page } from 'playwright-core'
import { beforeAll, expect, it } from 'vitest'
import { bash, board, ivra, move, type Steps } from './builders/agent-script'
import { findClaudeCode } from './builders/claude-code'
import { writeFiles } from './builders/files'
import { startGitHubWithPulls } from './builders/github-pulls-stand-in'
import { publish } from './builders/hosted-project'
import { startModelServer } from './builders/model-server'
import { callFromPage } from './builders/page-calls'
import { createPlace, installClaudeCode, startProgram } from './builders/program'
import { acceptAgreement, chooseProjectFolder } from './builders/start-page'
import { createUsersRepository, differencesBetween, NOTIFICATION } from './builders/users-repository'

beforeAll(async () => void (await findClaudeCode()), 600_000)

const until = (read: () => unknown) => expect.poll(read, { timeout: 60_000, interval: 200 })

/** Files that the user gets by adding a project. */
const SET_UP = /^(file|index) (\.ivra\/|\.claude\/hooks\/ivra\/|\.mcp\.json$)/

async function* plan(): Steps {
  yield* ivra('quick_create_issue', { title: 'Price', body: '', status: 'To Do' })
  yield* ivra('add_label', { issue_number: 1, dispatch: true })
  yield* ivra('im_finished_ivra', { status_message: 'Planned', board_changed: true })
  return 'Finished'
}

/** Changes a file that git then lists as modified together with one that nobody has changed. */
async function* changePrice(): Steps {
  const file_path = `${(yield bash('git rev-parse --show-toplevel')).trim()}/price.ts`
  yield { tool: 'Read', input: { file_path } }
  yield { tool: 'Write', input: { file_path, content: 'export const price = 2\n' } }
  yield bash('touch build.bat')
  return ''
}

async function* work({ issue, issueKey, taskBranch }: ReturnType<typeof JSON.parse>, onStarted: () => void): Steps {
  const claim = { issue_number: 1, expected_status: issue.status, new_status: 'In Progress' }
  yield* ivra('check_and_set_status', { ...board, items: [claim] })
  onStarted()
  yield* changePrice()
  yield bash('git add price.ts && git commit -m "feat: raise the price"')
  yield* ivra('sync_upstream', { has_remotes: true })
  const pr = { pr_title: `${issueKey} - Price`, pr_head: taskBranch, pr_body: 'Closes #1' }
  yield* ivra('submit_work', { issue_number: 1, ...pr, handoff_body: 'Ready', status: 'AI Review' })
  return 'Finished'
}

/** Ivra asks about the programs that the project brings: only the user's own hook is one. */
async function refusePrograms(page: Page): Promise<void> {
  const programs = page.getByRole('dialog').getByRole('listitem').getByRole('code')
  await programs.first().waitFor()
  expect(await programs.allTextContents()).toEqual([NOTIFICATION])
  await page.getByRole('button', { name: "Don't Allow" }).click()
}

it('keeps everything of the user, from "Add Project" to an issue that is merged on GitHub', async () => {
  const host = await startGitHubWithPulls()
  const { hosted } = host
  const colleagueCommits = () =>
    hosted.commit('main', hosted.headOf('main'), [{ path: 'colleague.txt', content: 'Hi' }], 'Meanwhile')
  const model = await startModelServer(async function* ({ prompt }) {
    const [, route = '', , rest = ''] = /^\[route:([\w-]+)] (\w+)\s?(.*)/m.exec(prompt) ?? []
    if (route === 'other') return yield* plan()
    if (route === 'work') return yield* work(JSON.parse(rest), colleagueCommits)
    if (route === 'review') yield* move(1, 'In Review', { end_session: true })
    return 'Have a look'
  })
  const place = createPlace()
  await installClaudeCode(place, model.url)
  const { path, git, takePicture } = createUsersRepository(place)
  publish({ git }, host)
  const before = takePicture(hosted)
  expect(before).toHaveProperty(['status  M build.bat'])

  const { window } = await startProgram(place)
  const start = await window('/startup')
  await acceptAgreement(start)
  await callFromPage(start, CredentialService.method.setCredential, { provider: 'github', credential: host.credential })
  await chooseProjectFolder(start, path)
  await start.getByRole('button', { name: 'Add Project' }).click()
  const page = await window('/repository/')
  page.setDefaultTimeout(60_000)
  await refusePrograms(page)
  const lastCommit = () => hosted.git('log', '-1', '--format=%ae: %s', 'main')
  await until(lastCommit).toBe('ada@example.com: chore: configure ivra agent directory')
  const added = takePicture(hosted)
  expect(differencesBetween(before, added).filter((name) => !SET_UP.test(name))).toEqual([
    'file .claude/settings.json',
    'file .claude/settings.local.json',
    'origin heads/main',
    'ref heads/main',
  ])
  expect(added['file .claude/settings.json']).toContain(NOTIFICATION)
  expect(hosted.git('log', '--all', '-S', NOTIFICATION)).toBe('')

  // Ivra checks the workflow file every two seconds, and would not notice one that was there for less.
  await page.waitForTimeout(4000)
  // Agents go on while the user works on a branch without Ivra's files.
  git('switch', 'release-1')
  const switched = takePicture(hosted)
  await page.getByText('has no .ivra/workflows.json').waitFor()
  await page.getByRole('textbox', { name: 'Task' }).fill('Raise the price')
  await page.keyboard.press('Shift+Tab') // From pairing to planning, which the review of the issue follows.
  await page.keyboard.press('Enter')
  await page.getByText('Have a look', { exact: true }).first().waitFor({ timeout: 150_000 })
  await page.getByRole('button', { name: 'Merge', exact: true }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Merge', exact: true }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'End Session', exact: true }).click()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  expect(hosted.git('show', 'main:price.ts')).toBe('export const price = 2')
  expect(differencesBetween(switched, takePicture(hosted))).toEqual(['origin heads/main'])
  git('switch', 'main')
  expect(differencesBetween(added, takePicture(hosted))).toEqual(['origin heads/main'])
}, 400_000)

it("changes nothing but the merged file in the user's checkout, where Ivra was updated and there is no host", async () => {
  const model = await startModelServer(async function* ({ prompt }) {
    if (!prompt.includes('Raise the price')) return 'Understood'
    yield* changePrice()
    yield bash('git checkout --no-track -b sprint-12 main && git checkout -')
    return 'Raised.'
  })
  const place = createPlace()
  await installClaudeCode(place, model.url)
  const { path, git, takePicture } = createUsersRepository(place)
  git('config', 'core.autocrlf', 'true')
  await syncIvraDirectory({ directoryPath: path, resourcesPath: join(import.meta.dirname, '../resources') })
  writeFiles(path, { '.ivra/scripts/mcp-bridge-shim.mjs': '// Of an earlier version\n' })
  const setUp = ['.ivra', '.claude/hooks', '.mcp.json']
  git('add', ...setUp)
  git('commit', '--no-verify', '--message', 'Set up Ivra', '--', ...setUp)
  // The files come back with the line endings of Windows.
  git('switch', 'release-1')
  git('switch', 'main')
  const before = takePicture()

  const { window, program, exited } = await startProgram(place)
  const start = await window('/startup')
  await acceptAgreement(start)
  await chooseProjectFolder(start, path)
  await start.getByRole('button', { name: 'Open Project' }).click()
  const page = await window('/repository/')
  page.setDefaultTimeout(60_000)
  await refusePrograms(page)
  const panel = page.getByRole('complementary', { name: 'Preview' })
  const dialogButton = (name: string) => page.getByRole('dialog').getByRole('button', { name, exact: true })
  await page.getByRole('textbox', { name: 'Task' }).fill('Raise the price')
  await page.keyboard.press('Enter')
  await page.getByTestId('chat-messages').getByText('Raised.', { exact: true }).waitFor()
  await panel.getByRole('button', { name: 'Create PR' }).click()
  await page.getByRole('textbox', { name: 'Issue title' }).fill('Raise the price')
  await page.keyboard.press('Enter')
  await dialogButton('No').click()
  await panel.getByRole('button', { name: 'Merge', exact: true }).click()
  await dialogButton('Merge').click()
  await dialogButton('End Session').click()
  await until(() => git('branch', '--list', 'task/*')).toBe('')
  program.kill('SIGINT')
  await exited
  expect(differencesBetween(before, takePicture())).toEqual([
    'file .claude/settings.local.json', // The permissions that "Open Project" offers.
    'file price.ts',
    'index price.ts',
    'ref heads/main',
    'ref heads/sprint-12',
  ])
}, 400_000)
