import { rmSync } from 'node:fs'
import { join } from 'node:path'
import Database from 'better-sqlite3'
import { beforeAll, expect, it, onTestFinished } from 'vitest'
import { board, type Steps } from './builders/agent-script'
import { startModelServer } from './builders/model-server'
import { findOpenCode, installOpenCode, ivraTool } from './builders/opencode'
import { createPlace, startProgram } from './builders/program'
import { createRepository } from './builders/repository'
import { addFirstProject } from './builders/start-page'

beforeAll(async () => void (await findOpenCode()), 600_000)

/** The tokens of each request to which an agent answers with the call that ends its session. */
const LAST_INPUT = 5000

it('takes the first task of a user who has only OpenCode to a merged issue, without any settings', async () => {
  const model = await startModelServer(async function* (turn) {
    async function* ivra(tool: string, input: object): Steps<void> {
      yield ivraTool(turn, tool, input)
    }
    async function* end(tool: string, input: object): Steps<void> {
      yield { blocks: [ivraTool(turn, tool, input)], usage: { input: LAST_INPUT } }
    }
    const [, route = '', rest = ''] = /^\[route:([\w-]+)] \w+\s?(.*)/m.exec(turn.prompt) ?? []
    if (route === 'other') {
      yield* ivra('quick_create_issue', { title: 'Greeting', body: '', status: 'To Do' })
      yield* ivra('add_label', { issue_number: 1, dispatch: true })
      yield* end('im_finished_ivra', { status_message: 'Planned', board_changed: true })
    } else if (route === 'work') {
      const claim = { issue_number: 1, expected_status: 'To Do', new_status: 'In Progress' }
      yield* ivra('check_and_set_status', { ...board, items: [claim] })
      const command = 'echo Hello > greeting.txt && git add greeting.txt && git commit -m "feat: Greeting"'
      yield { tool: 'bash', input: { command, description: 'Commit' } }
      const pr = { pr_title: 'ISSUE-1 - Greeting', pr_head: JSON.parse(rest).taskBranch, pr_body: 'Closes #1' }
      yield* end('submit_work', { issue_number: 1, ...pr, handoff_body: 'Ready', status: 'AI Review' })
    } else if (route === 'review') {
      const items = [{ issue_number: 1, status: 'In Review' }]
      yield* ivra('submit_pr_review', { pr_number: JSON.parse(rest).prNumber, event: 'COMMENT', body: 'Good' })
      yield* end('set_issue_status', { ...board, items, end_session: true })
    } else if (route === 'human-review') {
      const done = { issue_number: 1, body: 'Merged', status: 'Done', end_session: true }
      yield* ivra('merge_pr', { pr_number: Number.parseInt(rest, 10), merge_method: 'squash', delete_branch: true })
      yield* end('complete_subtask_review', { ...board, ...done })
    }
    return 'Finished'
  })
  const place = createPlace()
  await installOpenCode(place, model.url)
  rmSync(join(place.home, 'bin', 'claude'))
  const repository = await createRepository()
  const page = await addFirstProject(await startProgram(place), repository.path)

  await page.getByRole('button', { name: 'New Task' }).first().click()
  await page.getByRole('textbox', { name: 'Task' }).fill('Greet the user')
  await page.keyboard.press('Shift+Tab') // From pairing to planning.
  await page.keyboard.press('Enter')
  // The window follows the issue from agent to agent.
  await page
    .getByRole('region', { name: 'Tool approval' })
    .filter({ hasText: 'Merge pull request' })
    .getByRole('button', { name: 'Allow', exact: true })
    .click({ timeout: 200_000 })

  const database = new Database(join(place.dataDir, 'havrindel.db'), { readonly: true })
  onTestFinished(() => void database.close())
  const status = database.prepare(
    'SELECT name FROM local_issues JOIN local_issue_statuses AS status ON status.id = status_id',
  )
  await expect.poll(() => status.pluck().all(), { timeout: 60_000 }).toEqual(['Done'])
  expect(repository.git('show', 'main:greeting.txt')).toBe('Hello')
  const lastRequests = database.prepare('SELECT count(*) FROM opencode_request WHERE input_tokens = ?').pluck()
  await expect.poll(() => lastRequests.get(LAST_INPUT), { timeout: 10_000 }).toBe(4)
}, 300_000)
