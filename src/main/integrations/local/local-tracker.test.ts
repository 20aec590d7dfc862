/*
 * Runs LocalTracker against a test database and checks what callers can observe: returned issues
 * and cards, ordering, refusals and written files. Before each test a new connection gets two
 * projects, p1 and p2, with the same three statuses, and the shared tracker works on p1. Tests
 * reach p2 or other options through trackerOf, and change the workflow by seeding again on the
 * same connection. A few tests write SQL directly to reach states that the tracker's methods do
 * not produce, such as missing ranks or a date far ahead.
 */
import { existsSync, readFileSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, it } from 'vitest'
import { openTestDatabase } from '../../../../test/builders/database'
import { writeFiles } from '../../../../test/builders/files'
import { temporaryFolder } from '../../../../test/builders/temporary-folder'
import { LocalTracker } from './local-tracker'
import { seedLocalStatuses } from './seed-statuses'

/**
 * The order matters, because seed makes the last name the CLOSED status and the others OPEN.
 */
const BOARD = ['To Do', 'In Progress', 'Done']

let connection: Awaited<ReturnType<typeof openTestDatabase>>
let tracker: LocalTracker

// Issue numbers count from 1 in each project, so a fresh database lets the tests name issues by
// literal numbers. The repository row is inserted before its statuses are seeded.
beforeEach(async () => {
  connection = await openTestDatabase()
  for (const id of ['p1', 'p2']) {
    connection.run('INSERT INTO repositories (id, name, directory_path) VALUES (?, ?, ?)', id, id, `/${id}`)
    seed(id, BOARD)
  }
  tracker = trackerOf('p1')
})

/**
 * The options are spread last, so a test can replace any default. As readyStatus gives undefined,
 * an issue created without a status lands in "To Do", which BOARD therefore has to contain.
 */
const trackerOf = (repositoryWindowId: string, options = {}) =>
  new LocalTracker({ connection, repositoryWindowId, workingDirectory: '', readyStatus: () => undefined, ...options })

/** The ids are "0", "1" … and "done" for the last. */
function seed(projectId: string, names: string[]) {
  const statuses = names.map((name, index) =>
    index === names.length - 1
      ? { id: 'done', name, state: 'CLOSED' as const }
      : { id: `${index}`, name, state: 'OPEN' as const },
  )
  // Seeding the same project again acts as a changed workflow: the ids stay tied to positions
  // while the names differ, which the workflow tests below rely on.
  seedLocalStatuses(connection, projectId, statuses)
}

/**
 * Reads the shared tracker when called, so it sees the one from the current beforeEach. The result
 * also holds open issues of statuses that were not asked for.
 */
const order = async (...statuses: string[]) => (await tracker.getBoardItems(statuses)).map(({ number }) => number)

it('keeps an issue with its parent, sub-issues and labels', async () => {
  // Takes number 1 in p2, while the epic below still gets number 1 in p1, which shows that
  // numbering is separate for each project.
  await trackerOf('p2').createIssue('Elsewhere', '')
  const epic = await tracker.createIssue('Login', '', { issuetype: 'Epic' })
  // One child gets its parent at creation and the other through addSubIssue, so both ways must end
  // up in the epic's child_ids, ordered by number.
  const task = await tracker.createIssue('Form', 'A form', { parentId: epic.node_id, labels: ['ui'], status: 'Done' })
  const other = await tracker.createIssue('Button', '', { assignees: ['joe', 'ann'] })
  await tracker.addSubIssue(epic.node_id, other.node_id)
  await tracker.editIssue(2, { title: 'Login form' })

  expect(await tracker.getIssue(2)).toEqual({
    ...{ id: task.node_id, number: 2, key: 'ISSUE-2', title: 'Login form', body: 'A form', issuetype: 'Task' },
    ...{ state: 'CLOSED', status: 'Done', assignee: '', labels: ['ui'], url: '', provider: 'local' },
    ...{ parent_id: epic.node_id, parent_number: 1, child_ids: [] },
    ...{ created_at: expect.stringMatching(/^\d{4}-\d\d-\d\d \d\d:\d\d:\d\d$/), updated_at: expect.any(String) },
  })
  expect(await tracker.getIssue(1)).toMatchObject({ parent_id: null, child_ids: [task.node_id, other.node_id] })
  expect(await tracker.getChildIssueStates(1)).toEqual([
    { number: 2, state: 'CLOSED', title: 'Login form' },
    { number: 3, state: 'OPEN', title: 'Button' },
  ])
  // The rank is 1024 although this is the second issue, because ranks are counted within a column
  // and this is the first one in "Done".
  expect(await tracker.getBoardItems(['To Do', 'Done'])).toContainEqual({
    ...{ number: 2, key: '#2', ivraUri: 'ivra://issue/p1/local/%232', status: 'Done', title: 'Login form' },
    ...{ issuetype: 'Task', rank: 1024, created_at: expect.any(String), labels: ['ui'] },
    ...{ parent_title: 'Login', parent_key: '#1', parent_number: 1 },
  })
})

it('does not read the whole project for each issue that it lists', async () => {
  const epic = await tracker.createIssue('Epic', '')
  // Adds numbers 2 to 16000 in one statement, which makes 16000 issues with the epic. The
  // condition n < 5 gives only 2, 3 and 4 the epic as parent, hence the three child ids expected
  // below.
  connection.run(
    `WITH RECURSIVE added (n) AS (SELECT 2 UNION ALL SELECT n + 1 FROM added WHERE n < 16000)
     INSERT INTO local_issues (id, number, repository_window_id, key, title, status_id, parent_id)
     SELECT 'id' || n, n, 'p1', '', '', epic.status_id, iif(n < 5, epic.id, NULL)
     FROM added JOIN local_issues AS epic ON epic.id = ?`,
    epic.node_id,
  )
  const start = performance.now()
  const issues = await tracker.listIssuesByStatus('To Do')
  expect(performance.now() - start).toBeLessThan(5000) // It would take 20 s.
  expect(issues).toHaveLength(16_000)
  expect(issues.find(({ number }) => number === 1)?.child_ids).toEqual(['id2', 'id3', 'id4'])
})

it('puts new issues at the bottom of their column, and moved ones between their neighbours', async () => {
  for (const title of ['one', 'two', 'three']) await tracker.createIssue(title, '')
  // The ranks start as 1024, 2048 and 3072. Without an upper neighbour the tracker assumes one
  // 2048 lower, at -1024, so issue 3 gets the midpoint 0 and comes first.
  await tracker.reorderIssue(3, null, 1024)
  expect(await order('To Do')).toEqual([3, 1, 2])
  // The midpoint of 1024 and 2048 is 1536, between issues 1 and 2.
  await tracker.reorderIssue(3, 1024, 2048)
  expect(await order('To Do')).toEqual([1, 3, 2])
  // Without a lower neighbour the tracker assumes 4096, so issue 1 gets 3072 and follows issue 2
  // at 2048.
  await tracker.reorderIssue(1, 2048, null)
  expect(await order('To Do')).toEqual([3, 2, 1])

  // Issues from before there were ranks.
  connection.run('UPDATE local_issues SET rank = NULL WHERE number <> 2')
  // Issues 1 and 3 fall back to number times 1024, that is 1024 and 3072, and so fit around issue
  // 2, which still has its stored 2048.
  expect(await order('To Do')).toEqual([1, 2, 3])
  expect(await tracker.getBoardItems([])).toEqual([])
})

it('lets only one of several agents take an issue', async () => {
  await tracker.createIssue('Wanted', '')
  const take = { issueNumber: 1, expectedStatus: 'To Do', newStatus: 'In Progress' }
  // Each agent has its own tracker on the shared connection. The method awaits nothing, so the
  // calls finish in the order in which map makes them, and the first one wins.
  const answers = await Promise.all([1, 2, 3].map(() => trackerOf('p1').checkAndSetStatus([take])))
  expect(answers).toEqual([
    { 1: { updated: true, currentStatus: 'In Progress', statusName: 'In Progress' } },
    { 1: { updated: false, currentStatus: 'In Progress' } },
    { 1: { updated: false, currentStatus: 'In Progress' } },
  ])
  // A missing issue is an ordinary answer here and not an error, so an agent can try several
  // issues in one call.
  expect(await tracker.checkAndSetStatus([{ ...take, issueNumber: 9 }])).toEqual({
    9: { updated: false, currentStatus: 'unknown' },
  })
})

it('keeps every label when several agents change them at once', async () => {
  await tracker.createIssue('One', '', { labels: ['old', 'ivra'] })
  // The calls take effect in order: "old, ivra" becomes "old, ivra, a", then "ivra, a", then
  // "ivra, a, b". An await between reading and writing the labels would let a later call store a
  // list that lacks an earlier change.
  await Promise.all([tracker.addLabel(1, ['a', 'ivra']), tracker.removeLabel(1, ['old']), tracker.addLabel(1, ['b'])])
  expect((await tracker.getIssue(1)).labels).toEqual(['ivra', 'a', 'b'])
})

it('moves issues one by one, and says which are missing', async () => {
  await tracker.createIssue('One', '')
  // The missing issue comes first to show that it does not stop the move after it.
  const moved = await tracker.setIssueStatus([
    { issueNumber: 9, status: 'Done', comment: 'Nobody would find this' },
    { issueNumber: 1, status: 'Done', comment: 'Finished' },
  ])
  expect(moved).toEqual({
    1: { success: true, statusName: 'Done' },
    9: { success: false, error: 'Issue 9 not found' },
  })
  const [comment, ...others] = await tracker.listIssueComments(1)
  expect(comment).toMatchObject({ body: 'Finished' })
  expect(await tracker.getComment(`${comment?.id}`)).toEqual(comment)
  expect(others).toEqual([])
})

it('moves nothing when one of the statuses does not exist', async () => {
  for (const title of ['One', 'Two']) await tracker.createIssue(title, '')
  // Carries the fields of both kinds of change, so that the same list can be given to
  // setIssueStatus and checkAndSetStatus.
  const move = { expectedStatus: 'To Do', newStatus: 'Done', status: 'Done' }
  const unknown = { expectedStatus: 'Nowhere', newStatus: 'Done', status: 'Nowhere' }
  // The valid move comes first: if statuses were looked up one move at a time, issue 1 would
  // already be in "Done" when issue 2 fails, and the order at the end would show it.
  const changes = [
    { issueNumber: 1, ...move },
    { issueNumber: 2, ...unknown },
  ]
  const message = 'Unknown status: "Nowhere" for repository p1, which has "To Do", "In Progress", "Done"'
  await expect(tracker.setIssueStatus(changes)).rejects.toThrow(message)
  await expect(tracker.checkAndSetStatus(changes)).rejects.toThrow(message)
  await expect(tracker.listIssuesByStatus('Nowhere')).rejects.toThrow(message)
  expect(await order('To Do')).toEqual([1, 2])
})

it('knows which issues block another one until they are closed', async () => {
  const ids = []
  for (const title of ['one', 'two', 'three']) ids.push((await tracker.createIssue(title, '')).node_id)
  const [one = '', two = '', three = ''] = ids
  // The second link from two is a repetition, which must neither fail nor list the blocker twice.
  for (const blocker of [one, two, two]) await tracker.linkIssues(blocker, three)
  await tracker.closeIssue(1)
  expect(await tracker.getBlockerNumbers(3)).toEqual([1, 2])
  expect(await tracker.getOpenBlockers(3)).toEqual([{ number: 2, status: 'To Do' }])

  // This issue has number 1 in p2, just as one has in p1. Links are stored by number, so accepting
  // its id would silently make p1's first issue the blocker.
  const foreign = await trackerOf('p2').createIssue('Elsewhere', '')
  await expect(tracker.linkIssues(foreign.node_id, three)).rejects.toThrow('Cannot link: one or both issues not found')
  await expect(tracker.linkIssues(three, three)).rejects.toThrow('Cannot link an issue to itself')
})

it('refuses cycles of blockers and of parents', async () => {
  const ids = []
  for (const title of ['one', 'two', 'three']) ids.push((await tracker.createIssue(title, '')).node_id)
  const [one = '', two = '', three = ''] = ids
  // Both relations get the same chain from one through two to three, with the first connection
  // made twice. Closing the chain from three back to one must then fail for each, and leave issue
  // 1 without blocker or parent.
  for (const connect of ['linkIssues', 'addSubIssue'] as const) {
    for (const _again of [1, 2]) await tracker[connect](one, two)
    await tracker[connect](two, three)
  }
  await expect(tracker.linkIssues(three, one)).rejects.toThrow('Issue 3 waits for issue 1 already')
  await expect(tracker.addSubIssue(three, one)).rejects.toThrow('Issue 3 belongs to issue 1 already')
  expect(await tracker.getBlockerNumbers(1)).toEqual([])
  expect(await tracker.getIssue(1)).toMatchObject({ parent_id: null })
})

it('lists the newest finished issues first, and only those with the label', async () => {
  const labelled = trackerOf('p1', { label: 'ivra' })
  // The label "ivra-old" contains "ivra", so issue 2 would slip into the filtered list if labels
  // were compared by substring.
  for (const labels of [['ivra'], ['ivra-old'], ['ivra'], ['ivra']]) {
    await tracker.createIssue('Finished', '', { labels, status: 'Done' })
  }
  // Makes the oldest issue the one changed last, so sorting by number alone would fail. The others
  // may share a second, and then the higher number comes first.
  connection.run("UPDATE local_issues SET updated_at = '2099-01-01 00:00:00' WHERE number = 1")
  // Issues 1, 4 and 3 match the label, so a page of two holds 1 and 4, and the offset of 2 leaves
  // 3.
  expect((await labelled.getDoneItems(2, 0)).map(({ number }) => number)).toEqual([1, 4])
  expect((await labelled.getDoneItems(2, 2)).map(({ number }) => number)).toEqual([3])
  expect((await tracker.getDoneItems(26, 0)).map(({ number }) => number)).toEqual([1, 4, 3, 2])
})

it.each([
  { change: 'new names', names: ['Backlog', 'Doing', 'Shipped'], statuses: ['Backlog', 'Doing', 'Shipped'] },
  { change: 'swapped names', names: ['In Progress', 'To Do', 'Done'], statuses: ['In Progress', 'To Do', 'Done'] },
  { change: 'one name for two statuses', names: ['Open', 'Open', 'Done'], statuses: ['To Do', 'In Progress', 'Done'] },
  { change: 'a removed status', names: ['To Do', 'Done'], statuses: ['To Do', 'In Progress', 'Done'] },
])('keeps the issues of a workflow with $change in their statuses', async ({ names, statuses }) => {
  for (const status of BOARD) await tracker.createIssue(status, '', { status })
  // Seeds twice because the second run starts from names that are already changed, and must not
  // move an issue or rename a status again.
  seed('p1', names)
  seed('p1', names)
  const issues = await Promise.all([1, 2, 3].map((number) => tracker.getIssue(number)))
  expect(issues.map(({ status }) => status)).toEqual(statuses)
  // The board shows those in unknown statuses too, but finished ones only when it asks for them.
  expect(await order(names[0] ?? '')).toEqual([1, 2])
  // Issue 3 is found by its state, so this holds even where the last status is now called
  // "Shipped".
  expect((await tracker.getDoneItems(9, 0)).map(({ number }) => number)).toEqual([3])
})

it('gives the issues of a removed status to the one that takes its name', async () => {
  await tracker.createIssue('Old', '', { status: 'In Progress' })
  // Leaves the old "In Progress" outside the workflow with its issue. The next seed gives that
  // name to the status with id "0", and listing by name must then return the old issue together
  // with the new one.
  seed('p1', ['To Do', 'Done'])
  seed('p1', ['In Progress', 'Done'])
  await tracker.createIssue('New', '', { status: 'In Progress' })
  expect((await tracker.listIssuesByStatus('In Progress')).map(({ title }) => title)).toEqual(['Old', 'New'])
})

it.each<[string, (missing: LocalTracker) => Promise<unknown>]>([
  ['reading', (missing) => missing.getIssue(42)],
  ['editing', (missing) => missing.editIssue(42, { title: 'New' })],
  ['commenting on', (missing) => missing.postIssueComment(42, 'Hello')],
  ['reading the comments of', (missing) => missing.listIssueComments(42)],
  ['asking for the blockers of', (missing) => missing.getBlockerNumbers(42)],
  ['labelling', (missing) => missing.addLabel(42, ['ivra'])],
])('%s a missing issue fails', async (_what, attempt) => {
  await expect(attempt(tracker)).rejects.toMatchObject({
    ...{ name: 'IssueNotFoundError', code: 'ISSUE_NOT_FOUND', issueNumber: 42, message: 'Issue 42 not found' },
  })
})

it('adds the statuses that a changed workflow has gained', async () => {
  // Names neither "In Progress" nor "Done", yet both stay on the board, and the new status takes
  // its place before the finished one.
  seedLocalStatuses(connection, 'p1', [
    { id: '0', name: 'To Do', state: 'OPEN' },
    { id: 'in_review', name: 'In Review', state: 'OPEN' },
  ])
  const statuses = await tracker.discoverStatuses()
  expect(statuses.map(({ name, color }) => [name, color])).toEqual([
    ['To Do', '#969696'],
    ['In Progress', '#3D7BF8'],
    ['In Review', '#8b5cf6'],
    ['Done', '#969696'],
  ])
})

it('writes attachments into the working directory only', async () => {
  const [workingDirectory, outside] = [temporaryFolder(), temporaryFolder()]
  writeFiles(outside, { 'profile.txt': 'mine' })
  writeFiles(workingDirectory, { '.ivra/research/diagrams/a.svg': 'older' })
  // A file of this name already exists as a link to outside the working directory. Writing through
  // the link would change profile.txt, which the end of the test checks.
  symlinkSync(join(outside, 'profile.txt'), join(workingDirectory, '.ivra/research/diagrams/link.svg'))
  const at = trackerOf('p1', { workingDirectory })
  const data = Buffer.from('<svg/>').toString('base64')

  // From the diagrams folder, three steps up is the working directory itself, so an unreduced
  // second name would create a.svg there. Only the last part of the name may count.
  for (const name of ['a.svg', '../../../a.svg', 'link.svg']) {
    const { url } = await at.uploadIssueAttachment(1, data, name)
    expect(url).toBe(`.ivra/research/diagrams/${name.split('/').at(-1)}`)
    expect(readFileSync(join(workingDirectory, url), 'utf8')).toBe('<svg/>')
  }
  await expect(at.uploadIssueAttachment(1, data, '..')).rejects.toThrow('Not a file name: ".."')
  expect(readFileSync(join(outside, 'profile.txt'), 'utf8')).toBe('mine')
  expect(existsSync(join(workingDirectory, 'a.svg'))).toBe(false)
})
