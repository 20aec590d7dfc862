import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { CredentialService } from '@shared/schema/havrindel/v1/credential_pb'
import Database from 'better-sqlite3'
import { beforeAll, expect, it, onTestFinished } from 'vitest'
import { findClaudeCode } from './builders/claude-code'
import { writeFiles } from './builders/files'
import { startGitHubWithPulls } from './builders/github-pulls-stand-in'
import { startModelServer } from './builders/model-server'
import { createPlaceWithProjects } from './builders/open-projects'
import { callFromPage } from './builders/page-calls'
import { installClaudeCode, startProgram } from './builders/program'

beforeAll(async () => void (await findClaudeCode()), 600_000)

const HTML = '<img src=x onerror="document.title = 1"> &amp; <b>bold</b>'
const ODD_NAME = 'docs/größe [1] "q" $&.txt'
const numbered = (count: number) => Array.from({ length: count }, (_, at) => `const line${at + 1} = ${at}\n`).join('')
const until = <T>(read: () => T) => expect.poll(read, { timeout: 60_000 })
const gitIn =
  (cwd: string) =>
  (...args: string[]) =>
    execFileSync('git', args, { cwd, encoding: 'utf8', stdio: 'pipe' }).trim()

/** The window of a local project whose set-up and some files are committed. */
async function openProject(script: Parameters<typeof startModelServer>[0]) {
  const model = await startModelServer(script)
  const place = await createPlaceWithProjects(['shop'])
  await installClaudeCode(place, model.url)
  const database = new Database(join(place.dataDir, 'havrindel.db'), { readonly: true })
  onTestFinished(() => void database.close())
  const column = (sql: string) => database.prepare(sql).pluck().all() as string[]
  const [directory = ''] = column('SELECT directory_path FROM repositories')
  const git = gitIn(directory)
  writeFiles(directory, { 'price.ts': 'export const price = 1\n', 'old.txt': numbered(30), 'gone.txt': 'Farewell\n' })
  git('add', '--all')
  git('commit', '--message', 'Set up')

  const page = await (await startProgram(place)).window('/repository/shop')
  page.setDefaultTimeout(60_000)
  const panel = page.getByRole('complementary', { name: 'Preview' })
  const button = (name: string) => panel.getByRole('button', { name, exact: true })
  const dialogButton = (name: string) => page.getByRole('dialog').getByRole('button', { name, exact: true })
  const row = (path: string) => panel.locator('[data-path]').filter({ hasText: path })
  const diff = panel.getByRole('region', { name: /^Diff of/ })
  return { place, page, panel, button, dialogButton, row, diff, column, directory, git }
}

/** One change of each kind. */
function changeFiles(directory: string): void {
  gitIn(directory)('mv', 'old.txt', 'moved.txt')
  rmSync(join(directory, 'gone.txt'))
  writeFiles(directory, {
    'price.ts': 'export const price = 2\n',
    'logo.png': '\0\x01\x02',
    'long.ts': numbered(5000),
    'huge.ts': numbered(5001),
    [ODD_NAME]: `${HTML}\n`,
  })
}

it('reviews a pull request of awkward files, meets a conflict, and merges once it is solved', async () => {
  const project = await openProject(function* ({ prompt }) {
    if (!prompt.includes('Please resolve merge conflicts on the current branch. This PR targets main')) return 'Ready.'
    yield { tool: 'Bash', input: { command: 'git merge --no-ff -X ours --no-edit main', description: 'Merge' } }
    yield { tool: 'mcp__havrindel__get_pr_details', input: { pr_number: 1 } }
    return 'Solved.'
  })
  const { place, page, panel, button, dialogButton, row, diff, column, directory, git } = project
  git('checkout', '-b', 'task/ISSUE-1-prices')
  changeFiles(directory)
  git('add', '--all')
  git('commit', '--message', 'Raise prices')
  git('checkout', 'main')
  await page.getByRole('button', { name: 'Board', exact: true }).click()
  const callTool = await place.connectAgent('shop')
  await callTool('create_issue', { title: 'Raise prices', body: '', status: 'In Review' })
  const body = `## Summary\n\nEverything costs more.\n\n${'- An article\n'.repeat(100)}\nCloses #1`
  await callTool('create_pr', { title: 'ISSUE-1 - Raise prices', head: 'task/ISSUE-1-prices', base: 'main', body })

  const card = page.getByRole('main').locator('[data-card="issue-1"]')
  await card.hover()
  await card.getByRole('button', { name: 'Review' }).click()
  await panel.getByText('Everything costs more.').waitFor()
  await panel.getByText('Ready to merge').waitFor()
  expect(await button('AI Review').count()).toBe(0)
  const summary = panel.getByText('Everything costs more.')
  await summary.click()
  await page.keyboard.press('End')
  await until(async () => (await summary.boundingBox())?.y).toBeLessThan(0)

  await panel.getByRole('tab', { name: 'Changes', exact: true }).click()
  await row('price.ts').waitFor()
  expect(await panel.locator('[data-path]').allTextContents()).toEqual([
    `A${ODD_NAME}+1 −0`,
    'Dgone.txt+0 −1',
    'Ahuge.ts+5001 −0',
    'Alogo.pngbinary',
    'Along.ts+5000 −0',
    'Rold.txt → moved.txt+0 −0',
    'Mprice.ts+1 −1',
  ])
  expect(await row('logo.png').isDisabled()).toBe(true)
  await row('größe').click()
  expect(await diff.textContent()).toBe(HTML)
  await button('Next file').click()
  await diff.locator('[data-type=removed]').getByText('Farewell').waitFor()
  await button('Next file').click()
  await panel.getByText('Diff too large to display').waitFor()
  await button('Next file').click()
  await diff.getByText('line1 =').click()
  await page.keyboard.press('End')
  await diff.locator('.hljs-number').getByText('4999').waitFor()
  await button('Next file').click()
  await panel.getByText('File renamed').waitFor()
  await button('Next file').click()
  await until(() => diff.locator('mark').allTextContents()).toEqual(['1', '2'])

  // The base moves on while the user reads.
  writeFiles(directory, { 'price.ts': 'export const price = 3\n' })
  git('commit', '--all', '--message', 'Another price')
  await button('Merge').click()
  await dialogButton('Merge').click()
  await page.getByRole('dialog').getByText('price.ts').waitFor()
  await dialogButton('Cancel').click()
  await panel.getByText('Conflicts', { exact: true }).waitFor()
  await button('Resolve Conflicts').click()
  const allow = page.getByRole('main').getByRole('button', { name: 'Allow', exact: true })
  await allow.waitFor()
  // After a click into the panel, Escape does not stop the agent that waits.
  await panel.getByRole('tab', { name: 'Summary' }).click()
  await summary.click()
  await page.keyboard.press('Escape')
  await allow.click()
  await panel.getByText('Ready to merge').waitFor()
  await button('Merge').click()
  await dialogButton('Merge').click()
  await page.getByText('PR #1 merged').waitFor()

  expect(column('SELECT name FROM local_issues JOIN local_issue_statuses s ON s.id = status_id')).toEqual(['Done'])
  expect(readFileSync(join(directory, 'price.ts'), 'utf8')).toBe('export const price = 2\n')
  expect([ODD_NAME, 'moved.txt', 'gone.txt'].map((name) => existsSync(join(directory, name)))).toEqual([
    true,
    true,
    false,
  ])
  await dialogButton('End Session').click()
  await until(() => column("SELECT id FROM repository_window_tab WHERE dispatched_issue_number = '1'")).toEqual([])
}, 240_000)

it("takes a pairing session's changes to one pull request on GitHub, although the first push fails", async () => {
  const project = await openProject(function* ({ prompt }) {
    if (prompt.includes('Run git diff origin/main...HEAD')) {
      yield { tool: 'mcp__havrindel__edit_pr', input: { pr_number: 1, body: 'Everything costs more.' } }
    }
    if (!prompt.includes('Write a plan')) return 'Ready.'
    const content = '# Plan\n\nFirst the prices.\n\n```mermaid\ngraph LR\n  A --> B\n```\n'
    yield { tool: 'mcp__havrindel__compose_artifact', input: { title: 'Plan', content } }
    return 'Written.'
  })
  const { page, panel, button, dialogButton, row, diff, column, git } = project
  const { hosted, remoteUrl, credential } = await startGitHubWithPulls()
  git('remote', 'add', 'origin', hosted.path)
  git('push', '--quiet', '--set-upstream', 'origin', 'main')
  git('remote', 'set-url', 'origin', remoteUrl)
  await callFromPage(page, CredentialService.method.setCredential, { provider: 'github', credential })
  // The window looks for the remote when it loads.
  await Promise.all([page.waitForEvent('load'), page.evaluate('location.reload()')])

  await page.getByRole('textbox', { name: 'Task' }).fill('Raise prices')
  await page.keyboard.press('Enter')
  await page.getByTestId('chat-messages').getByText('Ready.', { exact: true }).waitFor()
  const [worktree = ''] = column("SELECT worktree_path FROM repository_window_tab WHERE name = 'Raise prices'")
  changeFiles(worktree)

  await row('long.ts').waitFor()
  expect(await row('gone.txt').isDisabled()).toBe(true)
  await row('größe').click()
  await until(() => diff.textContent()).toBe(HTML)
  await page.keyboard.press('Escape')
  await row('logo.png').click()
  await panel.getByText('Binary file').waitFor()
  await button('Unsaved Changes').click()
  await row('old.txt → moved.txt').click()
  await panel.getByText('File renamed').waitFor()
  await button('Unsaved Changes').click()

  mkdirSync(join(hosted.path, 'hooks'), { recursive: true })
  const hook = join(hosted.path, 'hooks', 'pre-receive')
  writeFileSync(hook, '#!/bin/sh\necho Closed for repairs >&2\nexit 1\n', { mode: 0o755 })
  const commitHook = join(project.directory, '.git', 'hooks', 'commit-msg')
  const refuseWithoutType = 'seq 100; grep "^feat: " "$1" || { echo The type is missing; exit 1; }'
  writeFileSync(commitHook, `#!/bin/sh\n${refuseWithoutType}\n`, { mode: 0o755 })
  await button('Create PR').click()
  await page.getByRole('textbox', { name: 'Issue title' }).fill('Raise prices')
  await page.keyboard.press('Enter')
  const reason = page.getByText('The type is missing')
  await reason.waitFor()
  // Its last line is in view.
  expect(await reason.evaluate((pre) => [pre.scrollHeight > pre.clientHeight, pre.scrollTop])).toEqual([true, 0])
  await page.keyboard.press('Home')
  await page.keyboard.type('feat: ')
  await page.keyboard.press('Enter')
  await page.getByText(/Pushing to origin failed:.*Closed for repairs/).waitFor()
  rmSync(commitHook)
  rmSync(hook)
  await dialogButton('Retry').click()
  await page.getByText('Created PR #1').waitFor()
  await dialogButton('Yes, let the agent write it').click()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await panel.getByText('Everything costs more.').waitFor()
  await panel.getByRole('heading', { name: 'ISSUE-1 - feat: Raise prices #1' }).waitFor()
  expect({
    issues: column('SELECT title FROM local_issues'),
    branches: hosted.git('branch', '--list', '--format=%(refname:short)', 'task/*'),
    commits: hosted.git('log', '--format=%s', 'main..task/ISSUE-1-raise-prices'),
    pullRequests: hosted.pulls.map(({ head }) => head),
  }).toEqual({
    issues: ['Raise prices'],
    branches: 'task/ISSUE-1-raise-prices',
    commits: 'feat: Raise prices',
    pullRequests: ['task/ISSUE-1-raise-prices'],
  })

  writeFileSync(join(worktree, 'more.txt'), 'More\n')
  await button('Update PR').click()
  await page.getByRole('textbox', { name: 'Commit message' }).fill('Add more')
  await page.keyboard.press('Enter')
  await dialogButton("No, I'll handle it").click()
  await dialogButton("I'm done").click()
  await button('Merge').waitFor()
  expect(hosted.hasFile('task/ISSUE-1-raise-prices', 'more.txt')).toBe(true)

  // A new document comes to the front.
  await page.getByRole('textbox', { name: 'Message' }).fill('Write a plan')
  await page.keyboard.press('Enter')
  await panel.getByAltText('Mermaid diagram').waitFor()
  expect(await panel.getByRole('heading', { name: 'Plan', exact: true }).count()).toBe(1)
  await page.getByRole('button', { name: 'Pull Request / Changes' }).click()
  await panel.getByText('Ready to merge').waitFor()

  // The checks fail, and then somebody pushes, after the user has looked.
  const [pullRequest] = hosted.pulls
  Object.assign(pullRequest as object, { answer: { mergeable_state: 'unstable' } })
  await button('Merge').click()
  await page.getByRole('dialog').getByText('CI checks are failing').waitFor()
  const branch = 'task/ISSUE-1-raise-prices'
  hosted.commit(branch, hosted.headOf(branch), [{ path: 'late.js', content: 'late()' }], 'Late')
  await dialogButton('Merge').click()
  await page.getByRole('dialog', { name: 'New commits have arrived' }).waitFor()
  expect(hosted.hasFile('main', 'more.txt')).toBe(false)
  await dialogButton('OK').click()
  await panel.getByText('commits that this worktree lacks').waitFor()
  await button('Merge').click()
  await dialogButton('Merge').click()
  await dialogButton('Keep Working').click()
  await panel.getByText('Merged', { exact: true }).waitFor()
  expect([hosted.hasFile('main', 'more.txt'), hosted.hasFile('main', 'late.js')]).toEqual([true, true])

  // The branch still has the commits that were squashed.
  writeFileSync(join(worktree, 'more.txt'), 'Even more\n')
  await button('Create PR').click()
  await page.getByRole('textbox', { name: 'Issue title' }).fill('Continue')
  await page.keyboard.press('Enter')
  await page.getByText('Created PR #2').waitFor()
  expect(hosted.git('diff', '--name-only', 'main...task/ISSUE-2-continue')).toBe('more.txt')
}, 240_000)

it("merges a pair's pull request where origin refuses Ivra's set-up, without a file of Ivra's in it", async () => {
  const { page, panel, button, dialogButton, column, git } = await openProject(function* () {
    yield* []
    return 'Ready.'
  })
  const { hosted, remoteUrl, credential } = await startGitHubWithPulls()
  // Only the first commit is there, without the set-up.
  git('remote', 'add', 'origin', hosted.path)
  git('push', '--quiet', 'origin', 'main~1:refs/heads/main')
  const published = hosted.git('ls-tree', '-r', '--name-only', 'main').split('\n')
  git('remote', 'set-url', 'origin', remoteUrl)
  await callFromPage(page, CredentialService.method.setCredential, { provider: 'github', credential })
  await Promise.all([page.waitForEvent('load'), page.evaluate('location.reload()')])

  await page.getByRole('textbox', { name: 'Task' }).fill('Raise prices')
  await page.keyboard.press('Enter')
  await page.getByTestId('chat-messages').getByText('Ready.', { exact: true }).waitFor()
  const [worktree = ''] = column("SELECT worktree_path FROM repository_window_tab WHERE name = 'Raise prices'")
  expect(gitIn(worktree)('status', '--porcelain')).toContain('.mcp.json')
  writeFiles(worktree, { 'new.ts': 'export const price = 2\n' })
  await button('Create PR').click()
  await page.getByRole('textbox', { name: 'Issue title' }).fill('Raise prices')
  await page.keyboard.press('Enter')
  await page.getByText('Created PR #1').waitFor()
  await dialogButton("No, I'll handle it").click()
  await dialogButton("I'm done").click()

  await panel.getByRole('tab', { name: 'Unsaved Changes 0' }).waitFor()
  await button('Merge').click()
  await page.getByRole('dialog').getByText('Merge these changes to main?').waitFor()
  await dialogButton('Merge').click()
  await page.getByText('PR #1 merged').waitFor()
  expect(hosted.git('ls-tree', '-r', '--name-only', 'main').split('\n')).toEqual([...published, 'new.ts'])
}, 240_000)

it("draws an epic's sub-issues with what blocks them, and opens the one that is clicked", async () => {
  const { place, page, column } = await openProject(function* () {
    yield* []
    return 'Ready.'
  })
  await page.getByRole('button', { name: 'Board', exact: true }).click()
  const callTool = await place.connectAgent('shop')
  const idOf = (number: number) => column(`SELECT id FROM local_issues WHERE number = ${number}`)[0]
  await callTool('quick_create_issue', { title: 'Checkout', body: '', status: 'To Do', issuetype: 'Epic' })
  for (const [title, status] of [
    ['Support <Button> "now" [v2] & `more`', 'In Review'],
    ['Payment', 'To Do'],
    ['Store the basket between visits of the same customer', 'In Progress'],
    ['Basket', 'In Progress'],
    ['Send a receipt', 'AI Review'],
    ['Schema', 'Done'],
  ]) {
    await callTool('quick_create_issue', { title, body: `About ${title}`, status, parent_id: idOf(1) })
  }
  const link = (blocker: number, blocked: number) => ({ outward_node_id: idOf(blocker), inward_node_id: idOf(blocked) })
  const issue = (number: number) => ({ number, node_id: idOf(number), key: `ISSUE-${number}` })
  await callTool('finalize_epic', {
    epic: issue(1),
    sub_issues: [issue(3)],
    blocker_links: [link(2, 3), link(6, 2), link(6, 4), link(4, 3)],
    start_immediately: false,
  })

  await page
    .getByRole('main')
    .locator('[data-card]')
    .filter({ hasText: 'Checkout' })
    .filter({ hasText: '#1' })
    .first()
    .click()
  const graph = page.getByRole('figure')
  await graph.waitFor()
  // A label's lines are elements of their own.
  expect((await graph.textContent())?.replace(/\s/g, '')).toContain('#2Support<Button>"now"v2&`more`')
  expect(await graph.locator('.flowchart-link').count()).toBe(4)
  await page.getByRole('region', { name: 'Done' }).getByRole('button', { name: 'Support <Button>' }).waitFor()
  await graph.getByText('Payment').click()
  await page.getByText('About Payment').waitFor()
}, 240_000)
