/*
 * Drives the whole program through its window while a scripted model plays every agent: planner,
 * workers and reviewers. Each prompt carries a route marker, by which the model server's callback
 * picks `plan`, `work`, `review` or `merge`; these generators then change the board, the branches
 * and the pull requests through tools. The test presses buttons, allows merges and polls the
 * program's database for the next expected state. Script and test share `routes` and `seen`, which
 * are checked at the end, and the promise `reviewerIsIdle`, with which the test holds back the
 * first revision.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import Database from 'better-sqlite3'
import { beforeAll, expect, it, onTestFinished } from 'vitest'
import { bash, board, ivra, move, type Steps } from './builders/agent-script'
import { findClaudeCode } from './builders/claude-code'
import { startModelServer, type Turn } from './builders/model-server'
import { createPlace, installClaudeCode, startProgram } from './builders/program'
import { createRepository } from './builders/repository'
import { addFirstProject } from './builders/start-page'

beforeAll(async () => void (await findClaudeCode()), 600_000)

/** Plans issue 1, the epic 2 with the sub-issues 3 and 4, of which 4 blocks 3, and issue 5, which it does not queue. */
async function* plan(): Steps {
  // Numbers follow the order of creation, and the script relies on it: the epic's branch, title
  // and `Closes #2` are written out, so exactly one issue must come before the epic.
  const create = async function* (title: string, fields: object = {}) {
    const { number, node_id } = yield* ivra('quick_create_issue', { title, body: '', status: 'To Do', ...fields })
    return { number, node_id, key: `ISSUE-${number}` }
  }
  yield* create('Greeting')
  const epic = yield* create('Epic: Shop', { issuetype: 'Epic' })
  const head = 'epic/ISSUE-2-shop'
  // The empty commit gives the epic's branch something that `trunk` lacks before its pull request
  // is opened, and `git checkout -` returns to the branch the planner was on.
  yield bash(`git checkout --no-track -b ${head} trunk && git commit --allow-empty -m Start && git checkout -`)
  yield* ivra('create_pr', { title: 'ISSUE-2 - Shop', head, base: 'trunk', body: 'Closes #2', draft: true })
  const payment = yield* create('Payment', { parent_id: epic.node_id })
  const basket = yield* create('Basket', { parent_id: epic.node_id })
  yield* create('Farewell')
  // Basket is the blocker, although Payment is created first. That is why Payment is later
  // expected to start with Basket's file in place.
  const blocker_links = [{ outward_node_id: basket.node_id, inward_node_id: payment.node_id }]
  yield* ivra('finalize_epic', { epic, sub_issues: [payment, basket], blocker_links, start_immediately: true })
  yield* ivra('add_label', { issue_number: 1, dispatch: true })
  yield* ivra('im_finished_ivra', { status_message: 'Planned', board_changed: true })
  return 'Finished'
}

async function* work(facts: ReturnType<typeof JSON.parse>, seen: string[], reviewerIsIdle: Promise<void>): Steps {
  const { issue, issueKey, taskBranch, prBaseBranch, revision } = facts
  const { number: issue_number, title } = issue
  const claim = { issue_number, expected_status: issue.status, new_status: 'In Progress' }
  yield* ivra('check_and_set_status', { ...board, items: [claim] })
  // `match` gives null when there are no text files, and the list is then empty, as in 'Basket
  // starts from: ' with nothing after the colon.
  const files = (yield bash('git ls-files -- "*.txt"')).match(/\w+(?=\.txt)/g) ?? []
  seen.push(`${title} starts from: ${files.join(' ')}`)

  // A revision needs a file of its own: writing the same title to the same file would leave
  // nothing to commit, and the failed commit would also skip the merge after `&&`. The prefix is
  // also what `review` looks for in the diff.
  const file = `${revision ? 'Repaired' : ''}${title}.txt`
  yield { tool: 'Write', input: { file_path: file, content: title } }
  yield bash(`git add ${file} && git commit -m "feat: ${title}" && git merge ${prBaseBranch} --no-edit`)
  if (revision) {
    yield* ivra('push_branch', { remote_ref: revision.headRefName })
    // Issue 1 waits here, still In Progress, until the test has seen the reviewer without an
    // issue. The promise stays resolved, so the later revision of issue 5 passes straight through.
    await reviewerIsIdle
    yield* move(issue_number, 'AI Review', { forward_to: 'review' })
    return 'Handed over'
  }
  const pr = { pr_title: `${issueKey} - ${title}`, pr_head: taskBranch, pr_body: `Closes #${issue_number}` }
  yield* ivra('submit_work', { issue_number, ...pr, handoff_body: 'Ready', status: 'AI Review' })
  return 'Finished'
}

/** Sends issue 1 back until its diff has the repair. The human review does so with issue 5. */
async function* review({ issue, prNumber, prDiff, isEpicSubtaskPr }: ReturnType<typeof JSON.parse>): Steps {
  // Sub-issues are merged into their epic without a human review, so issues 3 and 4 only have the
  // routes `work` and `review`.
  if (isEpicSubtaskPr) return yield* merge(issue.number, prNumber)
  const isGood = issue.number !== 1 || prDiff.includes('Repaired')
  yield* ivra('submit_pr_review', { pr_number: prNumber, event: 'COMMENT', body: isGood ? 'Good' : 'Repair it' })
  // The review event is COMMENT either way; the verdict lies in the move. `yield*` applies to the
  // whole conditional, so only the chosen move is made.
  yield* isGood ? move(issue.number, 'In Review', { end_session: true }) : move(1, 'To Do', { forward_to: 'work' })
  return 'Finished'
}

async function* merge(issue_number: number, pr_number: number): Steps {
  const { merged, message } = yield* ivra('merge_pr', { pr_number, merge_method: 'squash', delete_branch: true })
  // A refused merge ends the turn with its reason and leaves the status alone, so the test's poll
  // for Done would run out.
  if (!merged) return message
  yield* ivra('complete_subtask_review', { ...board, issue_number, body: 'Merged', status: 'Done', end_session: true })
  return 'Finished'
}

it('takes planned issues through work, review, revision and merge, on a base that is not main', async () => {
  const routes: Record<string, string[]> = {}
  const seen: string[] = []
  let onReviewerIdle = () => {}
  const reviewerIsIdle = new Promise<void>((resolve) => (onReviewerIdle = resolve))
  // A prompt line such as `[route:work] 3 {…}` yields the route `work`, the number `3` and the
  // JSON as `rest`, which has to stand on that same line. Without a marker the route is empty and
  // the answer is 'Understood'.
  const model = await startModelServer(async function* ({ prompt }: Turn) {
    // The review's instructions, which come before it in a hand-over, name the markers in backticks.
    const [, route = '', number = '', rest = ''] = /^\[route:([\w-]+)] (\w+)\s?(.*)/m.exec(prompt) ?? []
    if (route === 'other') return yield* plan()
    if (!route) return 'Understood'
    routes[number] = [...(routes[number] ?? []), route]
    if (route === 'work') return yield* work(JSON.parse(rest), seen, reviewerIsIdle)
    if (route === 'human-review') {
      // The current route is already recorded, but issue 5 has no `review-forwarded` at its first
      // human review, so it goes back to work once and is merged the second time.
      const isGood = number !== '5' || routes[5]?.includes('review-forwarded')
      if (isGood) return yield* merge(Number(number), Number.parseInt(rest, 10))
      yield* move(5, 'To Do', { forward_to: 'work' })
      return 'Finished'
    }
    return yield* review(JSON.parse(rest))
  })

  const place = createPlace()
  await installClaudeCode(place, model.url)
  const repository = await createRepository()
  // The rename comes before the project is added, so the program meets a repository whose base is
  // `trunk`.
  repository.git('branch', '--move', 'trunk')
  const page = await addFirstProject(await startProgram(place), repository.path)

  const database = new Database(join(place.dataDir, 'havrindel.db'), { readonly: true })
  onTestFinished(() => void database.close())
  const column = (sql: string) => database.prepare(sql).pluck().all()
  const statuses = () =>
    column('SELECT name FROM local_issues JOIN local_issue_statuses AS status ON status.id = status_id ORDER BY number')
  // A tab with an issue reads 'worker 1'. An empty or null issue number makes the joined text
  // null, and `coalesce` then leaves just 'worker'.
  const tabs = () =>
    column(`SELECT role.name || coalesce(' ' || nullif(dispatched_issue_number, ''), '') FROM repository_window_tab
      JOIN repository_window_tab_role AS role ON role.id = repository_window_tab_role_id
      WHERE role.name <> 'admin' ORDER BY 1`)
  const until = (read: () => unknown) => expect.poll(read, { timeout: 150_000, interval: 200 })
  // The button is sought inside the card, as other cards can offer one of the same name, and after
  // the hover that brings it up.
  async function press(button: string, issue: number) {
    await page.getByRole('button', { name: 'Board', exact: true }).click()
    const card = page.getByRole('main').locator(`[data-card="issue-${issue}"]`)
    await card.hover()
    await card.getByRole('button', { name: button }).click()
  }
  /** The script merges as soon as a review opens, before the user has written anything. */
  const allowMerge = () =>
    page
      .getByRole('region', { name: 'Tool approval' })
      .filter({ hasText: 'Merge pull request' })
      .getByRole('button', { name: 'Allow', exact: true })
      .click({ timeout: 150_000 })

  await page.getByRole('button', { name: 'New Task' }).first().click()
  await page.getByRole('textbox', { name: 'Task' }).fill('Build a shop')
  await page.keyboard.press('Shift+Tab') // From pairing to planning.
  await page.keyboard.press('Enter')
  // Issue 1 is held in its revision, 3 and 4 are merged into the epic, the epic awaits its human
  // review, and 5 was never queued.
  await until(statuses).toEqual(['In Progress', 'In Review', 'Done', 'Done', 'To Do'])
  await until(tabs).toEqual(['reviewer', 'worker', 'worker 1'])
  onReviewerIdle()
  // The window follows the first planned issue into its human review.
  await allowMerge()
  await until(statuses).toEqual(['Done', 'In Review', 'Done', 'Done', 'To Do'])
  await press('Review', 2)
  await allowMerge()
  await until(statuses).toEqual(['Done', 'Done', 'Done', 'Done', 'To Do'])
  await press('Start', 5)
  await until(statuses).toEqual(['Done', 'Done', 'Done', 'Done', 'In Review'])
  // One press covers two human reviews. The first sends the issue back, so the approval awaited
  // next appears only after the rework and the forwarded review.
  await press('Review', 5)
  await allowMerge()
  await until(statuses).toEqual(['Done', 'Done', 'Done', 'Done', 'Done'])
  await until(tabs).toEqual(['reviewer', 'worker', 'worker'])

  expect(routes).toEqual({
    1: ['work', 'review', 'work', 'review-forwarded', 'human-review'],
    2: ['human-review'],
    3: ['work', 'review'],
    4: ['work', 'review'],
    5: ['work', 'review', 'human-review', 'work', 'review-forwarded', 'human-review'],
  })
  // Workers run side by side, so the lines are sorted before comparison. Greeting and Farewell
  // appear twice, the second time with their own file from the first round.
  expect(seen.sort()).toEqual([
    'Basket starts from: ',
    'Farewell starts from: Basket Farewell Greeting Payment RepairedGreeting',
    'Farewell starts from: Basket Greeting Payment RepairedGreeting',
    'Greeting starts from: ',
    'Greeting starts from: Greeting',
    'Payment starts from: Basket',
  ])
  // Reads the user's own checkout, so the merge must have reached its working tree and not just
  // the branch.
  expect(readFileSync(join(repository.path, 'RepairedGreeting.txt'), 'utf8')).toBe('Greeting')
}, 400_000)
