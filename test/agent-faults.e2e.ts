import { execFileSync } from 'node:child_process'
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { RESUME_PROMPT } from '@shared/unattended-prompts'
import Database from 'better-sqlite3'
import { beforeAll, expect, it, onTestFinished } from 'vitest'
import { bash, move } from './builders/agent-script'
import { findClaudeCode } from './builders/claude-code'
import { httpError, stallAfter, startModelServer } from './builders/model-server'
import { createPlaceWithProjects } from './builders/open-projects'
import { processesWith } from './builders/processes'
import { installClaudeCode, startProgram } from './builders/program'
import { reload } from './builders/terminal'

beforeAll(async () => void (await findClaudeCode()), 600_000)

const write = (file: string) => ({ tool: 'Write', input: { file_path: file, content: file } })

it("explains a crash, model errors and a deleted worktree in a worker's chat, and keeps its work", async () => {
  let worktree = ''
  let resumes = 0
  const model = await startModelServer(async function* ({ prompt, request }) {
    if (prompt.includes('[route:work]')) {
      yield* move(1, 'In Progress', {})
      yield write('basket.txt')
      yield bash('git add basket.txt && git commit -m Basket')
      yield { tool: 'Edit', input: { file_path: 'missing.txt', old_string: 'a', new_string: 'b' } }
      yield ['Now a draft.', write('draft.txt')]
      yield ['And its status.', bash('git status')]
      return stallAfter('Halfway there')
    }
    if (prompt === 'Rate limit') return httpError(429)
    if (prompt === 'Outage') return httpError(500)
    if (prompt === 'No credit') return httpError('no credit')
    if (prompt === RESUME_PROMPT) return stallAfter(`Going on ${++resumes}`)
    if (prompt === 'Think') return stallAfter('Thinking about it')
    if (prompt === 'Lose it') {
      rmSync(worktree, { recursive: true })
      yield bash('git status')
      return stallAfter('')
    }
    if (prompt === 'Give up') {
      // The page reports this edit after the agent's end.
      yield write('last.txt')
      yield* move(1, 'Done', { end_session: true, status_message: 'No basket needed' })
      return stallAfter('')
    }
    const commit = yield bash('git log -1 --format=%s')
    return `${prompt}: at ${commit.trim()}, remembered ${JSON.stringify(request).includes('Now a draft.')}`
  })
  const place = await createPlaceWithProjects(['shop'])
  await installClaudeCode(place, model.url)
  // This project did not come through the add-project screen, which offers the permissions for git.
  mkdirSync(join(place.home, '.claude'), { recursive: true })
  writeFileSync(join(place.home, '.claude', 'settings.json'), '{ "permissions": { "allow": ["Bash(git *)"] } }')
  const database = new Database(join(place.dataDir, 'havrindel.db'))
  onTestFinished(() => void database.close())
  // This tab only calls tools for the test. It has no worktree, so the issue must not go to it.
  database.exec("UPDATE repository_window_tab SET repository_window_tab_role_id = NULL WHERE id = 'shop-agent'")
  const page = await (await startProgram(place)).window('/repository/shop')
  page.setDefaultTimeout(40_000)
  const showBoard = () => page.getByRole('button', { name: 'Board', exact: true }).click()
  await showBoard()
  const call = await place.connectAgent('shop')
  await call('create_issue', { title: 'Add a basket', body: '' })
  await call('add_label', { issue_number: 1, dispatch: true })

  const worker = database.prepare<[], { id: string; path: string }>(
    "SELECT id, worktree_path AS path FROM repository_window_tab WHERE dispatched_issue_number = '1' AND session_id IS NOT NULL",
  )
  await expect.poll(() => worker.get(), { timeout: 90_000 }).toBeDefined()
  worktree = worker.get()?.path ?? ''
  const row = page.getByTestId(`tab-${worker.get()?.id}`)
  const chat = page.getByTestId('chat-messages')
  const read = (file: string) => readFileSync(join(worktree, file), 'utf8')
  const branch = () => execFileSync('git', ['branch', '--show-current'], { cwd: worktree, encoding: 'utf8' }).trim()
  async function send(message: string, answer: string | RegExp) {
    await page.getByRole('textbox', { name: 'Message' }).fill(message)
    await page.keyboard.press('Enter')
    await chat.getByText(answer).waitFor()
    await page.getByRole('main').getByRole('button', { name: 'Stop', exact: true }).waitFor({ state: 'detached' })
  }
  function killAgent() {
    for (const { id } of processesWith(join(place.home, 'bin', 'claude'))) process.kill(id, 'SIGKILL')
  }
  await row.click()
  await chat.getByText('Halfway there').waitFor()
  expect(await chat.getByRole('img', { name: 'Running' }).count()).toBe(0)
  await chat.getByRole('button', { name: /Failed.*missing\.txt/ }).waitFor()

  // It goes on by itself, but not for ever. Nobody watches this chat when the agent dies for the last time.
  for (const resume of [1, 2]) {
    killAgent()
    await chat.getByText(`Going on ${resume}`).waitFor()
  }
  await row.getByText('Stopped by an error').waitFor({ state: 'detached' })
  await showBoard()
  killAgent()
  await page.getByRole('main').locator('[data-awaiting-user]').getByText('Stopped by an error').waitFor()
  await row.getByText('Stopped by an error').waitFor()
  await reload(page)
  await row.getByText('Stopped by an error').waitFor()
  await row.click()
  await chat.getByText('The agent ended unexpectedly').waitFor()

  await send('Rate limit', /Error: .*429/)
  await send('Outage', /Error: .*500/)
  await send('No credit', /Error: Credit balance/i)
  await reload(page)
  await row.getByText('Stopped by an error').waitFor()
  await chat.getByText(/Error: Credit balance/i).waitFor()
  await send('After the errors', 'After the errors: at Basket, remembered true')
  expect([read('draft.txt'), await row.getByText('Stopped by an error').count()]).toEqual(['draft.txt', 0])

  await page.getByRole('textbox', { name: 'Message' }).fill('Think')
  await page.keyboard.press('Enter')
  await chat.getByText('Thinking about it').waitFor()
  await page.getByRole('textbox', { name: 'Message' }).fill('Sent during the crash')
  await page.keyboard.press('Enter')
  killAgent()
  await chat.getByText('Sent during the crash: at Basket, remembered true').waitFor()

  rmSync(worktree, { recursive: true })
  await send('Between turns', 'Between turns: at Basket, remembered true')
  await chat.getByText('The deleted worktree was restored').waitFor()
  await send('Lose it', 'The agent was stopped because its worktree was deleted')
  await send('During a turn', 'During a turn: at Basket, remembered true')
  expect([read('basket.txt'), branch()]).toEqual(['basket.txt', 'ISSUE-1-add-a-basket'])

  // The agent is killed inside this tool call, and its last status must outlast that.
  await page.getByRole('textbox', { name: 'Message' }).fill('Give up')
  await page.keyboard.press('Enter')
  await page.getByRole('status').getByText('No basket needed').waitFor()
  await reload(page)
  await row.getByText('No basket needed').waitFor()
}, 400_000)
