import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { WindowEndpoint } from '@main/core/window-bridge/window-endpoint'
import { errorMessageOf } from '@shared/error-message'
import type { CreatedPullRequest, PrFlowRun, PrStepProgress, ShownPullRequest } from '@shared/pull-requests'
import { expect, it } from 'vitest'
import { startGitHubWithPulls } from '../../../../test/builders/github-pulls-stand-in'
import { connectGitHubTracker } from '../../../../test/builders/github-tracker'
import { startLinear } from '../../../../test/builders/linear-stand-in'
import { replacePublicHosts } from '../../../../test/builders/public-hosts'
import { addOrigin, createRepository } from '../../../../test/builders/repository'
import { Reply } from '../../../../test/builders/stand-in'
import { createProjectWithTools } from '../../../../test/builders/tool-calls'
import { createTrackedProject } from '../../../../test/builders/tracked-project'
import { registerPrFlowHandlers } from './pull-request-flow'

/** A project whose pairing tab has an uncommitted file. */
async function setUp(given?: Awaited<ReturnType<typeof createTrackedProject>>) {
  const project = given ?? (await createTrackedProject())
  const tab = await project.createTab('Pair', 'admin')
  // Handlers, listeners and subscriptions share one map, keyed by member name, so `ask` can reach
  // each of them in the same way.
  const answers = new Map<string, (...args: unknown[]) => unknown>()
  const progress: string[] = []
  const runs: PrFlowRun[] = []
  const failures: unknown[][] = []
  const endpoint = {
    handle: (member: string, answer: () => unknown) => answers.set(member, answer),
    on: (member: string, carryOut: () => void) => answers.set(member, carryOut),
    onSubscribed: (member: string, tell: () => void) => answers.set(member, tell),
    push: (_: unknown, __: string, run: PrFlowRun) => runs.push(run),
    // Each reported step becomes one string, such as "push skipped", so that a whole run compares
    // as a short list. Other broadcasts are dropped here.
    broadcast(member: string, { step, status }: PrStepProgress) {
      if (member === 'pr.onStepProgress') progress.push(`${step} ${status}`)
    },
  } as unknown as WindowEndpoint
  const { clearPrFlowCheckpoint } = registerPrFlowHandlers(endpoint, {
    ...project,
    sandboxes: project.isolation.sandboxes,
    agents: { worktreeOf: () => undefined },
    // Keeps the arguments as a list. The `void` discards the new length that `push` returns.
    notifyFailure: (...failure) => void failures.push(failure),
  })
  // The empty object fills the first parameter, the event, ahead of the real arguments. An unknown
  // member gives undefined instead of an error, so a misspelled name can go unnoticed where a test
  // does not look at the answer.
  const ask = async (member: string, ...args: unknown[]) => answers.get(member)?.({}, ...args)
  const write = (name: string) => writeFileSync(join(tab.worktreePath, name), name)
  // `write` uses the name as the content too. Writing the same name again therefore changes
  // nothing, unless the file has been altered in between.
  write('login.txt')
  return {
    ...project,
    tab,
    write,
    clearPrFlowCheckpoint,
    // Runs in the tab's worktree. A further `-C` in the arguments is resolved from there, and an
    // absolute one replaces it.
    git: (...args: string[]) => project.repository.git('-C', tab.worktreePath, ...args),
    // `splice(0)` empties the list in place, so each call returns only the steps since the
    // previous one.
    takeProgress: () => progress.splice(0),
    failures,
    /** The flows that a page learns of when it loads. */
    async loadPage() {
      // Subscribing makes the flow push its known runs through `endpoint.push`, which collects
      // them in `runs`. Taking them out keeps one page load from seeing those of the load before.
      await ask('pr.onFlow')
      return runs.splice(0)
    },
    forget: () => ask('pr.forgetFlow', tab.id),
    // Flattens the rows to their values. A query for one column gives one value per row, and a
    // query for two columns gives them side by side.
    column: (sql: string) => project.connection.queryAll<object>(sql).flatMap(Object.values),
    // The title has capitals, a colon, dashes and exclamation marks on purpose: in the branch name
    // it has to shrink to "fix-login-crash".
    create: (tabId = tab.id) =>
      ask('pr.beginCreate', tabId, 'Fix: Login -- Crash!!', true) as Promise<CreatedPullRequest>,
    associate: (number: number, url: string) => ask('pr.associatePr', tab.id, number, url),
    update: (tabId = tab.id, shown?: ShownPullRequest) => ask('pr.beginUpdate', tabId, 'More', shown),
  }
}

/**
 * The issue key followed by the shortened title. It holds only where the flow creates issue 1
 * itself with the title that `create` sends.
 */
const BRANCH = 'task/ISSUE-1-fix-login-crash'
/**
 * What a run reports when it gets as far as the push. Tests append the steps that differ: the push
 * and the creation of the pull request.
 */
const UP_TO_COMMIT = ['createIssue done', 'createBranch done', 'stage done', 'commit done']

// Both calls have to join the same run. Two separate runs would show up as a second list of steps,
// and as a second row in `ivra_issue`.
it('opens one local pull request for two requests at once, and updates it', async () => {
  const { create, update, write, git, column, takeProgress, events, tab, openPullRequests } = await setUp()
  const created = { issueKey: 'ISSUE-1', issueNumber: 1, issueUrl: '', branch: BRANCH, prNumber: 1, prUrl: '' }
  expect(await Promise.all([create(), create()])).toEqual([created, created])
  // The push is skipped because the repository has no origin yet.
  expect(takeProgress()).toEqual([...UP_TO_COMMIT, 'push skipped', 'createPr done'])
  expect(events).toContainEqual([tab.id, 'ivra.v1.issueAssociated', { number: 1, title: 'Fix: Login -- Crash!!' }])
  expect(events).toContainEqual([tab.id, 'ivra.v1.pullRequestAssociated', { number: 1, url: '' }])
  // The page may be reloading, and miss the events.
  expect(column('SELECT pr_number, first_created_issue_number FROM repository_window_tab')).toEqual([1, 1])
  expect(column('SELECT name FROM local_issues JOIN local_issue_statuses s ON s.id = status_id')).toEqual([
    'In Progress',
  ])
  expect(column('SELECT count(*) FROM ivra_issue')).toEqual([1])
  // Nobody may ever describe them.
  expect(column('SELECT body FROM local_issues UNION ALL SELECT body FROM local_pull_requests')).toEqual([
    '',
    'Closes #1',
  ])
  expect(await (await openPullRequests()).find(1)).toMatchObject({ prNumber: 1 })

  // Nothing has been edited since `create`, so there is nothing to commit, and the update still
  // succeeds.
  await update()
  expect(takeProgress()).toEqual(['stage done', 'commit skipped', 'push skipped'])
  write('more.txt')
  expect(await update()).toEqual({ pushed: false })
  // The log is newest first. Only the commit made by `create` has the issue key in front; an
  // update uses the message as it was given.
  expect(git('log', '--format=%s', `main..${BRANCH}`)).toBe('More\nISSUE-1 - Fix: Login -- Crash!!')
})

it('stores the pull request that a page names for a tab, and tells the windows', async () => {
  const { associate, tab, column, events } = await setUp()
  const url = 'https://github.com/acme/shop/pull/7'
  await associate(7, url)
  expect(column(`SELECT pr_number, pr_url FROM repository_window_tab WHERE id = '${tab.id}'`)).toEqual([7, url])
  expect(events).toContainEqual([tab.id, 'ivra.v1.pullRequestAssociated', { number: 7, url }])
})

/** Gives the project an origin on GitHub, and an account there. */
async function connectGitHub({ repository, credentials }: Awaited<ReturnType<typeof setUp>>) {
  const { hosted, remoteUrl, credential, intercept } = await startGitHubWithPulls()
  // Origin is first the plain folder of the hosted repository, so that `main` can be pushed
  // without signing in. This push also creates `origin/main`, from which the flow starts its
  // branches. Only then does the remote get the address that requires the account.
  repository.git('remote', 'add', 'origin', hosted.path)
  repository.git('push', '--quiet', '--set-upstream', 'origin', 'main')
  repository.git('remote', 'set-url', 'origin', remoteUrl)
  await credentials.setCredential({ provider: 'github', credential })
  mkdirSync(join(hosted.path, 'hooks'), { recursive: true })
  // Git runs this hook on the receiving side before it accepts any ref. A non-zero exit refuses
  // the whole push, and the output reaches the one who pushes.
  const hook = join(hosted.path, 'hooks', 'pre-receive')
  return {
    hosted,
    intercept,
    hook,
    // Git skips a hook that is not executable. The mode takes effect only when the file is
    // created, not when an existing one is overwritten.
    refusePushes: (script: string) => writeFileSync(hook, `#!/bin/sh\n${script}\n`, { mode: 0o755 }),
  }
}

it('tells a page that was reloaded how far a flow is, and how it ended, until the user has seen that', async () => {
  const { git, tab, create, write, update, failures, loadPage, forget } = await setUp()
  await create()
  write('more.txt')
  // In a linked worktree `.git` is a file and the hooks belong to the main repository, so git is
  // asked for the path. It has to be absolute because the test itself runs in another folder.
  const hook = git('rev-parse', '--path-format=absolute', '--git-path', 'hooks/pre-commit')
  mkdirSync(dirname(hook), { recursive: true })
  writeFileSync(hook, '#!/bin/sh\necho 3 tests failed >&2\nexit 1\n', { mode: 0o755 })
  // Not awaited, so that the page loads while the flow is still under way.
  const running = update()
  // Forgetting has no effect on a flow that is still running: the next load gets it nevertheless.
  await forget()
  const run = { tabId: tab.id, projectId: expect.any(String), request: { mode: 'update', message: 'More' } }
  expect(await loadPage()).toEqual([{ ...run, progress: [] }])

  await expect(running).rejects.toThrow('3 tests failed')
  expect(failures).toEqual([[tab.id, 'Update PR failed', 'More']])
  // The output of the hook becomes the message of the failed step, of the outcome and of the
  // rejected call alike.
  const progress = [{ step: 'stage' }, { step: 'commit', status: 'error', message: '3 tests failed' }]
  const outcome = { kind: 'failed', message: '3 tests failed' }
  expect(await loadPage()).toMatchObject([{ ...run, progress, outcome }])
  // Now that the flow has ended, the same request removes it.
  await forget()
  expect(await loadPage()).toEqual([])
})

it('resumes after a failed push, with the fix that was made meanwhile', async () => {
  const project = await setUp()
  const { create, update, write, git, column, takeProgress, events } = project
  const { hosted, hook, refusePushes } = await connectGitHub(project)
  // `String.raw` keeps the backslashes for the shell's `printf`, which turns them into colour
  // codes. The expected text has none between its words, so the codes must be removed from the
  // message.
  refusePushes(String.raw`printf '\033[31mClosed\033[0m for repairs\n' >&2; exit 1`)
  await expect(create()).rejects.toThrow('Closed for repairs')
  expect(takeProgress()).toEqual([...UP_TO_COMMIT, 'push error'])
  // A finished tab that follows an issue and has no pull request closes when the user leaves it.
  expect(column('SELECT following_issue_number FROM repository_window_tab')).toEqual([null])
  // The issue exists by now, but the windows hear of it only once the pull request has been
  // created.
  expect(events.filter(([, type]) => type === 'ivra.v1.issueAssociated')).toEqual([])

  rmSync(hook)
  write('fix.txt')
  // The second run reports the early steps as done again, yet it reuses issue 1 and the same
  // branch. Its commit step picks up `fix.txt`, which did not exist during the first run.
  expect(await create()).toMatchObject({ issueNumber: 1, branch: BRANCH, prNumber: 1 })
  expect(takeProgress()).toEqual([...UP_TO_COMMIT, 'push done', 'createPr done'])
  expect(column('SELECT count(*) FROM local_issues')).toEqual([1])
  expect(hosted.git('diff', '--name-only', `main..${BRANCH}`)).toBe('fix.txt\nlogin.txt')

  // With this setting git refuses a push that names no ref, so the flow has to say what it pushes
  // and where to.
  git('config', 'push.default', 'nothing')
  write('more.txt')
  expect(await update()).toEqual({ pushed: true })
  expect(hosted.hasFile(BRANCH, 'more.txt')).toBe(true)

  // Adds a commit on the server that the worktree does not know, so the next push would not be a
  // fast-forward.
  hosted.commit(BRANCH, hosted.headOf(BRANCH), [{ path: 'colleague.txt', content: '' }], 'Theirs')
  write('last.txt')
  await expect(update()).rejects.toThrow('Somebody else has pushed commits to this branch')
  // The test fetches nothing itself. The merge finds the colleague's commit only because the
  // refused update has already brought `origin/` up to date.
  git('merge', '--no-edit', `origin/${BRANCH}`)
  await update()
  expect(['colleague.txt', 'last.txt'].map((file) => hosted.hasFile(BRANCH, file))).toEqual([true, true])
})

it("advises to install the packages when a hook of the project, not the server's, misses a program", async () => {
  const project = await setUp()
  const { create, write, git, tab } = project
  const { refusePushes } = await connectGitHub(project)
  // Turns both outcomes into a string. If `create` succeeds by mistake, the result is the text of
  // an object, which matches none of the expected messages.
  const failure = () => create().then(String, errorMessageOf)
  write('package.json')
  const hook = git('rev-parse', '--path-format=absolute', '--git-path', 'hooks/pre-commit')
  mkdirSync(dirname(hook), { recursive: true })
  const npx = 'npm error npx canceled due to missing packages and no YES option: ["lint-staged@16.4.0"]'
  // Three ways in which a missing package shows: npx refuses to install it, a program cannot be
  // started, or an import finds nothing.
  for (const output of [npx, '[FAILED] eslint --fix [ENOENT]', "Cannot find package 'eslint' imported from /a.js"]) {
    // The quotes around `END` stop the shell from expanding anything in the output, so brackets
    // and quotes arrive unchanged.
    writeFileSync(hook, `#!/bin/sh\ncat << 'END'\n${output}\nEND\nexit 1\n`, { mode: 0o755 })
    expect(await failure()).toContain(`${output}\nThe hook may need the project's packages`)
  }
  // Here the shell itself reports the missing program. Some shells write "command not found" and
  // others only "not found", hence the optional group below.
  writeFileSync(hook, '#!/bin/sh\nlint-staged\n')
  expect(await failure()).toMatch(/lint-staged: (command )?not found\nThe hook may need the project's packages/)
  // An empty folder is enough to drop the advice. The `$` in the next check proves that nothing
  // follows the shell's own message.
  mkdirSync(join(tab.worktreePath, 'node_modules'))
  expect(await failure()).toMatch(/not found$/)

  // Without the local hook the commit succeeds, so the run reaches the push and the hook of the
  // server. The missing `node_modules` would again allow the advice, which leaves the origin of
  // the message as the only reason against it.
  rmSync(hook)
  rmSync(join(tab.worktreePath, 'node_modules'), { recursive: true })
  refusePushes('echo "jq: not found" >&2; exit 1')
  // The `s` flag lets the lookahead cross line breaks, so the word may not appear on a later line
  // either.
  expect(await failure()).toMatch(/jq: not found(?!.*packages)/s)
})

it("does not publish the project's commits with a branch while origin is empty", async () => {
  const { repository, credentials, create } = await setUp()
  const { hosted, remoteUrl, credential } = await startGitHubWithPulls()
  repository.git('remote', 'add', 'origin', remoteUrl)
  await credentials.setCredential({ provider: 'github', credential })
  await expect(create()).rejects.toThrow(/no branch origin\/main to start from.* only the user may push it/)
  // Not a single ref has reached the server, neither the task branch nor `main`.
  expect(hosted.git('for-each-ref')).toBe('')
})

it('opens a local pull request, and pushes nothing, when the host of origin has no account', async () => {
  const { repository, create, takeProgress } = await setUp()
  // Origin exists, but no credential matches its host. The flow then behaves as it does without
  // any origin.
  repository.git('remote', 'add', 'origin', 'https://bitbucket.org/acme/shop')
  expect(await create()).toMatchObject({ branch: BRANCH, prNumber: 1 })
  expect(takeProgress()).toEqual([...UP_TO_COMMIT, 'push skipped', 'createPr done'])
})

it.each(['locally', 'on GitHub'])(
  'takes only the new work to the next pull request after a merge %s',
  async (place) => {
    const project = await setUp()
    const { create, write, git, tab, repository, openSourceControl } = project
    const hosted = place === 'locally' ? undefined : (await connectGitHub(project)).hosted
    await create()
    const sourceControl = await openSourceControl({ tab_id: tab.id })
    expect(await sourceControl.mergePr(1, 'squash', true)).toMatchObject({ merged: true })

    // A change of merged lines would conflict with the squashed commit.
    writeFileSync(join(tab.worktreePath, 'login.txt'), 'better')
    // `--all` takes only files that git already tracks. `next.txt` is written afterwards and left
    // for the flow to commit, so both committed and uncommitted work must move along.
    git('commit', '--all', '--message', 'Improve')
    write('next.txt')
    const { prNumber, branch } = await create()
    // The two files are `login.txt` and `next.txt`. A branch that still had its old history would
    // conflict with the squashed commit in `login.txt`, and would not be mergeable.
    expect(await sourceControl.getPrDetails(prNumber)).toMatchObject({ mergeable: true, changedFiles: 2 })
    // Newest first: the commit that the flow has just made, which has the same title as before,
    // and then "Improve". The original commit, already merged, would be a third line.
    expect((hosted ?? repository).git('log', '--format=%s', `main..${branch}`).split('\n')).toEqual([
      expect.stringMatching(/Fix: Login/),
      'Improve',
    ])
  },
)

it.each([
  { what: 'a repository of its own', message: /^lib is a git repository of its own/ },
  { what: 'an edited submodule', message: /^lib is a submodule with uncommitted changes/ },
  { what: 'an unpushed submodule', message: /^lib is a submodule with commits that are on no remote/ },
  { what: 'a published submodule', message: undefined },
  { what: 'a submodule with build output', message: undefined },
])('stores a reference only where others can follow it: $what', async ({ what, message }) => {
  const { create, git, tab, takeProgress } = await setUp()
  // The library has a commit, so that a submodule has something to point to.
  const library = await createRepository({ 'a.txt': 'a' })
  const folder = join(tab.worktreePath, 'lib')
  const inside = (...args: string[]) => git('-C', folder, ...args)
  // A plain clone stays untracked and is listed as "lib/", with a trailing slash, by which
  // `listInnerRepositories` recognises it. `submodule add` stages the reference and writes
  // `.gitmodules`. Git blocks local paths as the source of a submodule by default, so the protocol
  // is allowed for this one command.
  if (what === 'a repository of its own') git('clone', '--quiet', library.path, folder)
  else git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', library.path, 'lib')
  if (what === 'an edited submodule') writeFileSync(join(folder, 'a.txt'), 'edited')
  // `a.o` is untracked inside the submodule, and the check for edits asks git to leave such files
  // out. The edit of `a.txt` above counts because that file is tracked.
  if (what === 'a submodule with build output') writeFileSync(join(folder, 'a.o'), '')
  // An empty commit is enough: `rev-list` finds it because no remote branch or tag of the library
  // contains it.
  if (what === 'an unpushed submodule') inside('commit', '--quiet', '--allow-empty', '--message', 'More')

  if (!message) return expect(await create()).toMatchObject({ prNumber: 1 })
  await expect(create()).rejects.toThrow(message)
  // The run stops at staging, so no commit holds a reference that others could not follow.
  expect(takeProgress().at(-1)).toBe('stage error')
  // The user can still ignore the folder.
  if (what === 'a repository of its own') expect(git('ls-files', 'lib')).toBe('')
})

it('creates no second issue when the first could not be put on the board', async () => {
  const { create, ...project } = await setUp()
  const github = await connectGitHubTracker(project)
  github.intercept(({ path }) => path.endsWith('/graphql') && new Reply(403))

  await expect(create()).rejects.toThrow('Issue 1 was created, but')
  expect(await create()).toMatchObject({ issueNumber: 1, prNumber: 1 })
  expect(github.issues).toHaveLength(1)
})

it("names the branch after a Linear issue's own key", async () => {
  const { create, credentials, repository } = await setUp()
  const linear = await startLinear()
  replacePublicHosts({ linearApi: linear.url })
  await credentials.setCredential({ provider: 'linear', credential: linear.credential })
  const file = join(repository.path, '.ivra', 'workflows.json')
  const tracker = { provider: 'linear', linear: { teamId: 'team-1', teamKey: 'SHOP' } }
  // Keeps the other settings of the project and replaces only its tracker. The team key then
  // becomes the first part of the issue key: SHOP-1.
  writeFileSync(file, JSON.stringify({ ...JSON.parse(readFileSync(file, 'utf8')), tracker }))
  expect(await create()).toMatchObject({ issueKey: 'SHOP-1', branch: 'task/SHOP-1-fix-login-crash', prNumber: 1 })
})

const HAND_IN = {
  ...{ issue_number: 1, pr_title: 'ISSUE-1 - Basket', pr_body: 'A basket.\n\nCloses #1' },
  ...{ handoff_body: 'See PR {{pr_number}}', status: 'AI Review' },
}

it("opens the pull request of a worker's issue, into its epic, and the agent hands in the same one", async () => {
  const project = await createProjectWithTools()
  const { create, takeProgress, column, openSourceControl } = await setUp(project)
  const worker = await project.openTab('Ada', 'worker', 1)
  // The numbers follow the order of creation: the basket is issue 1 and the epic issue 2, which
  // the name of the epic's branch repeats.
  const basket = await worker.call('create_issue', { title: 'Basket', body: '', status: 'In Progress' })
  const shop = await worker.call('create_issue', { title: 'Shop', body: '', issuetype: 'Epic' })
  await worker.call('add_sub_issue', { parent_node_id: shop.node_id, child_node_id: basket.node_id })
  const epic = 'epic/ISSUE-2-shop'
  worker.git('branch', epic, 'main')
  // The epic's own pull request takes number 1, so the one from the flow is number 2.
  await worker.call('create_pr', { title: 'Shop', head: epic, base: 'main', body: '' })
  worker.git('checkout', '-b', 'ISSUE-1-basket', epic)
  writeFileSync(join(worker.worktreePath, 'basket.ts'), 'basket')

  const pullRequest = { issueNumber: 1, isKnownIssue: true, branch: 'ISSUE-1-basket', prNumber: 2 }
  expect(await create(worker.id)).toMatchObject(pullRequest)
  // The issue and the branch exist already, so both steps are skipped. The steps in between are
  // left unchecked.
  const [first, second, ...others] = takeProgress()
  expect([first, second, others.at(-1)]).toEqual(['createIssue skipped', 'createBranch skipped', 'createPr done'])

  expect(await worker.call('submit_work', { ...HAND_IN, pr_head: 'ISSUE-1-basket' })).toMatchObject({ pr_number: 2 })
  const host = await openSourceControl({ tab_id: worker.id })
  // The base is the epic's branch and not `main`, because the issue is a sub-issue of the epic.
  // The body is the one from `submit_work`, so the hand-in has rewritten the pull request that the
  // flow opened.
  expect(await host.getPrDetails(2)).toMatchObject({ baseRefName: epic, body: HAND_IN.pr_body, changedFiles: 1 })
  // `UNION ALL` keeps both rows. A plain `UNION` would merge two equal counts into one.
  expect(column('SELECT count(*) FROM local_issues UNION ALL SELECT count(*) FROM local_pull_requests')).toEqual([2, 2])
})

it.each(['creates', 'updates'])('%s nothing new for the revision of a worker', async (way) => {
  const project = await createProjectWithTools()
  const flow = await setUp(project)
  const { hosted } = await connectGitHub(flow)
  const worker = await project.openTab('Ada', 'worker', 1)
  await worker.call('create_issue', { title: 'Basket', body: '', status: 'In Progress' })
  worker.git('checkout', '-b', 'basket')
  worker.git('commit', '--allow-empty', '--message', 'Basket')
  // Pushes to the folder directly, without the account, so that the branch is on the server when
  // the pull request is opened.
  worker.git('push', hosted.path, 'basket')
  await worker.call('create_pr', { ...{ title: 'Basket', head: 'basket', base: 'main' }, body: '', issue_number: 1 })
  // The revision happens on a local copy of the branch under another name. The work has to land in
  // "basket", the branch of pull request 1.
  worker.git('checkout', '-b', 'ada-pr-1')
  writeFileSync(join(worker.worktreePath, 'basket.ts'), 'basket')

  if (way === 'creates') expect(await flow.create(worker.id)).toMatchObject({ prNumber: 1, prUrl: expect.any(String) })
  else {
    // Stores the number by hand, as the update needs to know which pull request belongs to the
    // tab.
    await project.calls.updateTabPrNumber({ tabId: worker.id, prNumber: 1 })
    await flow.update(worker.id)
  }
  expect([hosted.hasFile('basket', 'basket.ts'), hosted.pulls.length]).toEqual([true, 1])
  // The copy itself must not appear on the server.
  expect(hosted.git('branch', '--format=%(refname:short)')).toBe('basket\nmain')
})

it.each([
  { what: 'its branch', branch: 'ISSUE-2-follow-up-to-pr-1' },
  { what: 'a copy of it', branch: 'ada-pr-2' },
])('updates the pull request that is shown for a tab after its agent has ended, from $what', async ({ branch }) => {
  const project = await setUp()
  const { git, tab, update } = project
  const head = 'ISSUE-2-follow-up-to-pr-1'
  const local = await project.openPullRequests()
  // The local pull requests get the numbers 1 and 2 in this order, so the one shown later, number
  // 2, belongs to `head`.
  for (const name of ['basket', head]) {
    git('branch', name)
    await local.create({ title: name, head: name, base: 'main', body: '' })
  }
  // Its pull requests have the same numbers.
  const { hosted } = await connectGitHub(project)
  // `-B` covers both cases: it resets `head`, which exists, and creates the copy, which does not.
  // All these branches are at the same commit, so nothing is lost and the uncommitted file is
  // carried along.
  git('checkout', '-B', branch)

  // The empty address marks a local pull request, as in the result of `create` without a remote.
  // The number alone could also mean one on the connected host.
  await update(tab.id, { number: 2, url: '' })
  // `ls-tree` prints the path if the branch contains the file, and nothing otherwise.
  const hasFile = (name: string) => git('ls-tree', '--name-only', name, 'login.txt') !== ''
  expect([hasFile(head), hasFile('basket')]).toEqual([true, false])
  expect(hosted.git('branch', '--format=%(refname:short)')).toBe('main')
})

it('updates a pull request only from its own branch, and creates one for what is on another', async () => {
  const project = await setUp()
  const { create, update, write, git } = project
  const { hosted } = await connectGitHub(project)
  await create()
  git('checkout', '-b', 'next')
  write('next.txt')
  const before = git('rev-parse', 'HEAD')
  await expect(update()).rejects.toThrow(`on the branch "next", but pull request #1 is for "${BRANCH}"`)
  // The refusal comes before staging: no commit has been added, and the file is still untracked.
  expect([git('rev-parse', 'HEAD'), git('status', '--short')]).toEqual([before, '?? next.txt'])
  git('checkout', '--detach')
  await expect(update()).rejects.toThrow('No branch is checked out')

  git('checkout', 'next')
  const { prNumber, branch } = await create()
  expect([prNumber, hosted.hasFile(branch, 'next.txt'), hosted.hasFile(BRANCH, 'next.txt')]).toEqual([2, true, false])

  // From here the local name differs from the one on the server. The update has to follow the pull
  // request's branch instead of publishing "renamed".
  git('branch', '--move', 'renamed')
  write('more.txt')
  await update()
  expect([hosted.hasFile(branch, 'more.txt'), hosted.headOf('renamed')]).toEqual([true, undefined])
})

it('updates a pull request while the API of its host refuses all requests', async () => {
  const project = await setUp()
  const { hosted, intercept } = await connectGitHub(project)
  await project.create()
  project.write('more.txt')
  // Only the REST API is refused. Git's own requests use other paths, so the push can still
  // succeed.
  intercept(({ path }) => path.startsWith('/repos/') && new Reply(401))
  await project.update()
  expect(hosted.hasFile(BRANCH, 'more.txt')).toBe(true)

  project.git('checkout', '-b', 'next')
  // The check of the branch must not depend on the host either: it refuses although the details of
  // the pull request cannot be read.
  await expect(project.update()).rejects.toThrow('on the branch "next"')
})

it("uses the worker's issue although its agent has read a merged pull request", async () => {
  const project = await createProjectWithTools()
  const { create, column } = await setUp(project)
  const [colleague, worker] = [await project.openTab('Bob', 'admin'), await project.openTab('Ada', 'worker', 1)]
  await worker.call('create_issue', { title: 'Basket', body: '', status: 'In Progress' })
  colleague.git('checkout', '-b', 'coupons')
  writeFileSync(join(colleague.worktreePath, 'coupons.ts'), 'coupons')
  colleague.git('add', '--all')
  colleague.git('commit', '--message', 'Coupons')
  await colleague.call('create_pr', { title: 'Coupons', head: 'coupons', base: 'main', body: '' })
  await (await project.openSourceControl({ tab_id: colleague.id })).mergePr(1, 'squash')

  worker.git('checkout', '-b', 'ISSUE-1-basket')
  await worker.call('get_pr_details', { pr_number: 1 })
  // The flag may be stored after the tool call has returned, so the query is repeated until it
  // appears. Both tabs now have number 1: the colleague's own gives 0, and the one that the worker
  // has merely read gives 1.
  await expect
    .poll(() => column('SELECT pr_was_read FROM repository_window_tab WHERE pr_number = 1 ORDER BY 1'))
    .toEqual([0, 1])
  writeFileSync(join(worker.worktreePath, 'basket.ts'), 'basket')
  expect(await create(worker.id)).toMatchObject({ issueNumber: 1, branch: 'ISSUE-1-basket', prNumber: 2 })
  expect(column('SELECT count(*) FROM local_issues')).toEqual([1])
})

it("does not push into a colleague's branch that the agent has only looked at", async () => {
  const project = await createProjectWithTools()
  const flow = await setUp(project)
  const { hosted } = await connectGitHub(flow)
  const pair = await project.openTab('Ada', 'admin')
  await pair.call('create_issue', { title: 'Basket', body: '', status: 'In Progress' })
  hosted.git('branch', 'ISSUE-1-basket', 'main')
  // Fills the `origin/` refs straight from the folder, which works without the account that
  // origin's address requires.
  pair.git('fetch', hosted.path, '+refs/heads/*:refs/remotes/origin/*')
  pair.git('checkout', '--track', 'origin/ISSUE-1-basket')
  writeFileSync(join(pair.worktreePath, 'note.txt'), 'note')

  // The branch name fits the tab's issue 1, but the branch came from the server and the tab has no
  // pull request for it. The flow therefore starts afresh with issue 2. `replace` changes only the
  // first "1", which is the one in the key.
  expect(await flow.create(pair.id)).toMatchObject({ issueNumber: 2, branch: BRANCH.replace('1', '2') })
  expect(hosted.hasFile('ISSUE-1-basket', 'note.txt')).toBe(false)
})

it("creates no second pull request for an issue whose agent has opened one from the user's branch", async () => {
  const project = await createProjectWithTools()
  const flow = await setUp(project)
  const { hosted } = await connectGitHub(flow)
  // Creates a branch with the name "checkout", starting at `main`; nothing is checked out.
  hosted.git('branch', 'checkout', 'main')
  const worker = await project.openTab('Ada', 'worker', 1)
  await worker.call('create_issue', { title: 'Checkout', body: '', status: 'In Progress' })
  worker.git('fetch', hosted.path, '+refs/heads/*:refs/remotes/origin/*')
  worker.git('checkout', '--track', 'origin/checkout')
  await worker.call('create_pr', { title: 'Checkout', head: 'checkout', base: 'main', body: '', issue_number: 1 })
  writeFileSync(join(worker.worktreePath, 'basket.ts'), 'basket')

  // The branch name has no issue key, so the existing pull request has to be found in another way
  // than by the name.
  expect(await flow.create(worker.id)).toMatchObject({ branch: 'checkout', prNumber: 1 })
})

it.each(['admin', 'worker'])(
  'creates no second issue when the session of the %s tab has ended meanwhile',
  async (role) => {
    const project = await createProjectWithTools()
    const { create, clearPrFlowCheckpoint, column } = await setUp(project)
    const tab = await project.openTab('Ada', role, role === 'worker' ? 1 : undefined)
    if (role === 'worker') {
      await tab.call('create_issue', { title: 'Basket', body: '', status: 'In Progress' })
      tab.git('checkout', '-b', 'ISSUE-1-basket')
    }
    // A repository without commits makes the flow fail at staging, after the issue and the branch
    // have been settled. The failure is only a means to stop the first run halfway.
    const inner = join(tab.worktreePath, 'empty')
    tab.git('init', '--quiet', inner)
    await expect(create(tab.id)).rejects.toThrow('empty is a git repository of its own')

    // Drops what the flow remembers of the failed run, and the next line clears the tab's session.
    // The second run can find issue 1 only through what has outlasted both.
    clearPrFlowCheckpoint(tab.id)
    await project.calls.clearDispatchAndSession({ tabId: tab.id })
    // Otherwise the second run would be refused for the same folder.
    rmSync(inner, { recursive: true })
    writeFileSync(join(tab.worktreePath, 'basket.ts'), 'basket')
    const branch = role === 'worker' ? 'ISSUE-1-basket' : BRANCH
    expect(await create(tab.id)).toMatchObject({ issueNumber: 1, branch, prNumber: 1 })
    expect(column('SELECT count(*) FROM local_issues')).toEqual([1])
  },
)

it('creates no second issue for work whose own issue was taken off the board', async () => {
  const { create, ...project } = await setUp()
  const github = await connectGitHubTracker(project)
  github.addIssue({ isOnBoard: false })
  // Ties the tab to the issue that is missing from the board. The flow must fail here rather than
  // take the missing issue for none at all and create another.
  await project.calls.updateTab({ tabId: project.tab.id, dispatchedIssueNumber: '1' })
  await expect(create()).rejects.toThrow('Issue 1 not found. If it still exists, put it back on the board.')
  expect(github.issues).toHaveLength(1)
})

it('refuses during a rebase, when the branch is not complete', async () => {
  const { git, create, update, takeProgress } = await setUp()
  for (const message of ['First', 'Second']) git('commit', '--allow-empty', '--message', message)
  // The editor command changes "pick" to "edit" on the first line of the plan, so the rebase stops
  // after "First" with "Second" still to come. `--keep-empty` keeps the commits, which have no
  // changes, and the suffix after `-i` suits both common kinds of `sed`.
  git('-c', 'sequence.editor=sed -i.bak 1s/pick/edit/', 'rebase', '--interactive', '--keep-empty', 'HEAD~2')
  for (const ask of [create, update]) await expect(ask()).rejects.toThrow('A rebase is under way')
  // Neither request got as far as its first step.
  expect(takeProgress()).toEqual([])
})

it.each([
  { owner: 'another worktree', args: ['checkout', '-b', BRANCH] },
  { owner: 'a colleague', args: ['update-ref', `refs/remotes/origin/${BRANCH}`, 'main'] },
])('takes another branch name when $owner has the branch', async ({ args }) => {
  const { create, repository } = await setUp()
  repository.git(...args)
  // Four hexadecimal digits are appended, so the run goes on under a free name and leaves the
  // other branch alone.
  expect((await create()).branch).toMatch(new RegExp(`^${BRANCH}-[0-9a-f]{4}$`))
})

it('brings the commits of a review branch to the pull request, without pushing a local one', async () => {
  const project = await setUp()
  const { repository, create, update, write, git } = project
  await create()
  addOrigin(repository)
  // The tab has to leave `BRANCH` first, since git does not check out one branch in two worktrees.
  // The next line then checks it out in the main folder.
  git('checkout', '--no-track', '-b', 'review-pr-1-4ed4')
  repository.git('checkout', BRANCH)
  write('more.txt')
  expect(await update()).toEqual({ pushed: false })
  // The branch is checked out in that folder, so its files have to move along with the branch.
  expect(existsSync(join(repository.path, 'more.txt'))).toBe(true)

  // It stays local when an account is connected.
  repository.git('checkout', 'main')
  // `connectGitHub` adds an origin of its own, which git refuses while there is one with that
  // name.
  repository.git('remote', 'remove', 'origin')
  const { hosted } = await connectGitHub(project)
  write('last.txt')
  expect(await update()).toEqual({ pushed: false })
  git('checkout', BRANCH)
  expect(await update()).toEqual({ pushed: false })
  // The server has nothing but `main`, although an account is now connected: the pull request was
  // opened locally, and its branch stays so.
  expect([git('log', '--format=%s', '-1'), hosted.git('branch', '--format=%(refname:short)')]).toEqual(['More', 'main'])
})

it('refuses a tab without a worktree before any step', async () => {
  const { create, takeProgress } = await setUp()
  await expect(create('unknown')).rejects.toThrow('No worktree path for tab')
  expect(takeProgress()).toEqual([])
})

it('commits no conflict markers, and finishes the merge once they are gone', async () => {
  const { repository, create, update, write, git } = await setUp()
  await create()
  // Both sides add `login.txt` with different content, so the merge below stops with conflict
  // markers in that file.
  repository.commit('main', { 'login.txt': 'theirs' })
  expect(() => git('merge', 'main')).toThrow()

  // With this setting `git grep` takes patterns literally. The search for markers has to work
  // whatever the user has configured.
  git('config', 'grep.patternType', 'fixed')
  await expect(update()).rejects.toThrow('Resolve the merge conflicts in login.txt first')
  // Replaces the whole file, markers included, without staging it. The flow has to do that itself.
  write('login.txt')
  await update()
  // `%P` lists the parents of the last commit. Two of them show that the update completed the
  // merge instead of making an ordinary commit.
  expect([git('status', '--porcelain'), git('log', '-1', '--format=%P').split(' ').length]).toEqual(['', 2])
})
