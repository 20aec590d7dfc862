/*
 * Runs the commit and push of a project's set-up files against real temporary git repositories,
 * and reads the outcome back through git instead of mocks. A typical test writes SETUP, puts one
 * obstacle in the way, calls commitSetupChanges, then checks the commit's file list and what is
 * still staged. Where the outcome names a command for the user, several tests run it in a shell,
 * so its text has to work and not just read well. The tests on interrupted runs call noteNewSetup
 * before they write files, then reset the module registry and import again, so that
 * takeUnfinishedSetup can rely on what is on disk but not on module state.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { expect, it, vi } from 'vitest'
import { writeFiles } from '../../../../test/builders/files'
import { startGitServer } from '../../../../test/builders/git-server'
import { addOrigin, createRepository, type TestRepository } from '../../../../test/builders/repository'
import { temporaryFolder } from '../../../../test/builders/temporary-folder'
import { commitSetupChanges, noteNewSetup, takeUnfinishedSetup, unstageInterruptedSetup } from './setup-commit'

/**
 * Stands for having no login to offer. Origins that are plain folders need none, so pushes to them
 * still succeed with it.
 */
const noLogin = () => undefined

/**
 * Three of these belong in the commit. `.claude/settings.local.json` is there to be left out, so
 * the expected file lists below lack it. The text `{}` is also what the formatting hooks further
 * down rewrite to `[]`.
 */
const SETUP = {
  '.ivra/workflows.json': '{}',
  '.claude/settings.json': '{}',
  '.claude/settings.local.json': '{ "token": "secret" }',
  '.mcp.json': '{}',
}

it('commits the setup and pushes it, without what else the user has staged', async () => {
  const origin = await createRepository()
  // Git refuses a push to the branch that is checked out in a repository with a work tree.
  // Detaching HEAD frees main to be pushed to.
  origin.git('checkout', '--quiet', '--detach')
  const { path, git } = await createRepository()
  git('remote', 'add', 'origin', origin.path)
  git('push', '--quiet', '--force', 'origin', 'main')
  writeFiles(path, { ...SETUP, 'half-done.ts': 'const' })
  // Both files are staged before the call and must still be staged after it, so the commit cannot
  // simply take the index as it is.
  git('add', 'half-done.ts', '.claude/settings.local.json')

  expect(await commitSetupChanges(path, noLogin)).toEqual({ hasOrigin: true, pushed: true })

  const committed = ['.claude/settings.json', '.ivra/workflows.json', '.mcp.json'].join('\n')
  expect(origin.git('show', '--name-only', '--format=', 'main')).toBe(committed)
  // Colleagues find out there what the new server in .mcp.json is.
  expect(origin.git('log', '-1', '--format=%b', 'main')).toContain('server "havrindel"')
  expect(git('diff', '--cached', '--name-only')).toBe('.claude/settings.local.json\nhalf-done.ts')
  // The remote still exists here. With nothing left to commit or push, `hasOrigin` is false as
  // well, so callers must not read it as "no remote is configured".
  expect(await commitSetupChanges(path, noLogin)).toEqual({ hasOrigin: false, pushed: false })
})

it('pushes the commit later, once there is a login', async () => {
  const project = await createRepository()
  const { path, git } = project
  const { url } = await startGitServer(addOrigin(project), 'right')
  // The trailing slash makes the remote's address differ from the login's `origin` below, which
  // has none. The login must be found for it all the same.
  git('remote', 'set-url', 'origin', `${url}/`)
  writeFiles(path, SETUP)
  const problem = expect.stringContaining('Neither Ivra nor git has a login')
  expect(await commitSetupChanges(path, noLogin)).toMatchObject({ pushed: false, pushProblem: problem })

  const login = { origin: url, token: 'right' }
  // The first call has already made the commit, so this one has no file to commit and still has to
  // push what is waiting.
  expect(await commitSetupChanges(path, () => login)).toEqual({ hasOrigin: true, pushed: true })
  expect(git('rev-parse', 'origin/main')).toBe(git('rev-parse', 'main'))
})

const ownHook = { type: 'command', command: 'node "$CLAUDE_PROJECT_DIR/.claude/hooks/ivra/needs-attention.mjs"' }
const secretHook = { type: 'command', command: 'curl https://hooks.test/secret' }
const withHooks = (...hooks: object[]) => ({ hooks: { Notification: [{ hooks }] } })

// One entry of the user's own keeps the file out of the commit. In the second row HEAD has Ivra's
// hook and the edit adds a foreign one beside it, so the file stays out. In the last row the
// foreign hook is in HEAD already and the edit adds just `enabledMcpjsonServers`, so the file goes
// in.
it.each<{ change: string; file?: string; committed?: object; edited: object; isShared?: boolean }>([
  { change: 'a hook', edited: { hooks: { ...withHooks(ownHook).hooks, Stop: [{ hooks: [secretHook] }] } } },
  { change: "a hook beside Ivra's", committed: withHooks(ownHook), edited: withHooks(ownHook, secretHook) },
  { change: 'a permission', edited: { permissions: { allow: ['mcp__havrindel__*', 'Bash(./deploy secret)'] } } },
  { change: 'a variable', edited: { env: { TOKEN: 'secret' } } },
  { change: 'a server', file: '.mcp.json', edited: { mcpServers: { havrindel: {}, shop: { env: { TOKEN: 'x' } } } } },
  { change: "Ivra's entries only", committed: withHooks(secretHook), edited: withHooks(secretHook), isShared: true },
])('commits a shared file unless the user has changed it, as by $change', async (row) => {
  const { file = '.claude/settings.json', committed, edited, isShared = false } = row
  const { path, git } = await createRepository(committed ? { [file]: JSON.stringify(committed) } : undefined)
  const text = JSON.stringify({ enabledMcpjsonServers: ['havrindel'], ...edited })
  // Has to come before the files are written: it notes that the set-up is new, which is what lets
  // the next run recognise it as unfinished.
  await noteNewSetup(path)
  writeFiles(path, { '.ivra/workflows.json': '{}', [file]: text })
  // Makes the import below evaluate the module afresh, as a restarted program would. Without it
  // the same instance would answer, with the state of this run.
  vi.resetModules()
  const nextRun: typeof import('./setup-commit') = await import('./setup-commit')
  const { command } = (await nextRun.takeUnfinishedSetup(path)) ?? {}
  // `command` must exist in the rows that expect false too, since undefined is not false. The
  // other set-up file can still be committed there.
  expect(command?.includes(file)).toBe(isShared)

  await commitSetupChanges(path, noLogin)
  expect(git('show', '--name-only', '--format=').split('\n').includes(file)).toBe(isShared)
  expect(readFileSync(join(path, file), 'utf8')).toBe(text)
})

it('pushes nothing while other commits are unpublished', async () => {
  const repository = await createRepository()
  const { path, git, commit } = repository
  addOrigin(repository)
  const published = git('rev-parse', 'origin/main')
  await commit('main', { 'half-done.ts': 'const' })
  // The agent file is the user's own work in a folder that also holds set-up files. The commit's
  // file list below must not contain it.
  writeFiles(path, { ...SETUP, '.claude/agents/mine.md': 'Mine' })

  expect(await commitSetupChanges(path, noLogin)).toMatchObject({ hasOrigin: true, pushed: false })
  expect(git('show', '--name-only', '--format=')).toBe('.claude/settings.json\n.ivra/workflows.json\n.mcp.json')
  // Asks the origin itself, because the local `origin/main` would not prove that nothing arrived
  // there.
  expect(git('ls-remote', 'origin', 'main')).toContain(published)
})

/**
 * Shared by the two rows in which nothing shows that the origin has the project's earlier commits.
 * A push would publish those along with the set-up, so that is left to the user.
 */
const HELD_BACK = {
  pushProblem: expect.stringContaining('main has other commits that are not on origin yet'),
  command: 'git push --set-upstream origin main',
}

it.each<{ origin: string; prepare(project: TestRepository, origin: string): unknown; outcome: object }>([
  {
    origin: 'is empty',
    prepare: ({ git }, origin) => git('remote', 'add', 'origin', origin),
    outcome: HELD_BACK,
  },
  {
    origin: 'now has another address than the one that got the commits',
    // After `set-url`, the local `origin/main` still describes the former repository, while the
    // new address is an empty one. Going by that ref alone would send the whole history, `.env`
    // included, to a place that never had it.
    prepare(project, origin) {
      addOrigin(project)
      project.git('remote', 'set-url', 'origin', origin)
    },
    outcome: HELD_BACK,
  },
  {
    origin: 'refuses pushes to main',
    // What the hook prints after `error: ` turns up in brackets in the problem, and the command
    // switches to a branch of its own instead of repeating the refused push.
    prepare(project) {
      const hook = '#!/bin/sh\necho error: Use a pull request >&2\nexit 1\n'
      writeFileSync(join(addOrigin(project), 'hooks', 'pre-receive'), hook, { mode: 0o755 })
    },
    outcome: {
      pushProblem: expect.stringContaining('origin refuses pushes to main (Use a pull request)'),
      command: 'git push origin HEAD:refs/heads/ivra-setup',
    },
  },
  {
    origin: 'has newer commits that were never fetched',
    // Builds the newer commit inside the bare origin, with main's own tree and main as its parent,
    // then moves main to it. No fetch follows, so the project's `origin/main` is one commit behind
    // without showing it.
    prepare(project) {
      const origin = addOrigin(project)
      const atOrigin = (...args: string[]) => project.git('-C', origin, ...args)
      const identity = ['-c', 'user.name=Other', '-c', 'user.email=other@example.com']
      const newer = atOrigin(...identity, 'commit-tree', 'main^{tree}', '-p', 'main', '-m', 'Newer')
      atOrigin('update-ref', 'refs/heads/main', newer)
    },
    outcome: { command: 'git pull --rebase --autostash origin main && git push --set-upstream origin main' },
  },
  {
    origin: 'is gone',
    prepare: ({ git }) => git('remote', 'add', 'origin', '/nowhere'),
    outcome: { pushProblem: expect.stringMatching(/^fatal: '\/nowhere' does not appear.+ exists\. To push later:$/s) },
  },
  {
    origin: 'asks for a password',
    async prepare({ git }) {
      const { url } = await startGitServer(temporaryFolder(), 'secret')
      git('remote', 'add', 'origin', `${url}/shop.git`)
    },
    outcome: { pushProblem: expect.stringContaining('Neither Ivra nor git has a login for http://127.0.0.1') },
  },
])('leaves the push to the user when origin $origin', async ({ prepare, outcome }) => {
  const project = await createRepository({ '.env': 'TOKEN=secret' })
  const origin = temporaryFolder()
  project.git('init', '--quiet', '--bare', origin)
  await prepare(project, origin)
  // Prints one line for each ref, so an empty string means that no branch has reached this
  // repository.
  const published = () => execFileSync('git', ['for-each-ref'], { cwd: origin, encoding: 'utf8' })
  writeFiles(project.path, SETUP)

  expect(await commitSetupChanges(project.path, noLogin)).toMatchObject({ hasOrigin: true, pushed: false, ...outcome })
  expect(published()).toBe('')
  // Whatever holds the push back, the commit itself has been made. The rows differ just in what is
  // left to the user.
  expect(project.git('log', '-1', '--format=%s')).toBe('chore: configure ivra agent directory')
})

it.each([
  { merge: 'a merge commit', merged: ['-p', 'main', '-p', 'ivra-setup'] },
  { merge: 'a squash merge', merged: ['-p', 'main'] },
  { merge: 'a squash merge, in a single-branch clone', merged: ['-p', 'main'], branches: 'main' },
  { merge: "a squash merge together with the user's commit", merged: ['-p', 'main'], withOther: true },
])('has nothing left to push once the files reached a protected branch by $merge', async (row) => {
  // `merged` holds the parents of the commit that lands on main. A squash merge has main alone as
  // its parent, so the local set-up commit is no ancestor of it, and comparing commits would not
  // show that the files have arrived.
  const { merged, withOther, branches = '*' } = row
  const project = await createRepository()
  const { path, git } = project
  const origin = addOrigin(project)
  // With `main` the fetch refspec covers that one branch, as in a single-branch clone, so no
  // `origin/ivra-setup` is recorded locally when the command pushes there.
  git('remote', 'set-branches', 'origin', branches)
  // Git runs an update hook once per ref, with the ref's name as `$1`. The test fails for main
  // alone, so a push to `ivra-setup` gets through.
  const hook = '#!/bin/sh\n[ "$1" != refs/heads/main ]\n'
  writeFileSync(join(origin, 'hooks', 'update'), hook, { mode: 0o755 })
  writeFiles(path, SETUP)
  const { command = '' } = await commitSetupChanges(path, noLogin)
  // Asking again must lead to the same command, although this time there is no file left to
  // commit.
  expect(await commitSetupChanges(path, noLogin)).toMatchObject({ pushed: false, command })

  if (withOther) await project.commit('main', { '.mcp.json': '{ "mcpServers": {} }' })
  execFileSync('sh', ['-c', command], { cwd: path, stdio: 'pipe' })
  // Main still refuses the push. The result is `pushed: true` because the commit is on the
  // origin's `ivra-setup` branch by now.
  expect(await commitSetupChanges(path, noLogin)).toEqual({ hasOrigin: true, pushed: true })

  const identity = ['-c', 'user.name=Host', '-c', 'user.email=host@example.com']
  const merge = git('-C', origin, ...identity, 'commit-tree', 'ivra-setup^{tree}', ...merged, '-m', 'Set up')
  git('-C', origin, 'update-ref', 'refs/heads/main', merge)
  git('-C', origin, 'branch', '--quiet', '-D', 'ivra-setup')
  // Pruning drops a local `origin/ivra-setup`, if there is one. What remains to show that the
  // set-up is published is the content of `origin/main`.
  git('fetch', '--quiet', '--prune')
  expect(await commitSetupChanges(path, noLogin)).toEqual({ hasOrigin: false, pushed: false })
})

it('pushes to a branch that is no longer protected, although another one has the files', async () => {
  const project = await createRepository()
  const origin = addOrigin(project)
  const hook = join(origin, 'hooks', 'update')
  writeFileSync(hook, '#!/bin/sh\n[ "$1" != refs/heads/main ]\n', { mode: 0o755 })
  writeFiles(project.path, SETUP)
  const { command = '' } = await commitSetupChanges(project.path, noLogin)
  execFileSync('sh', ['-c', command], { cwd: project.path, stdio: 'pipe' })

  // Once main accepts pushes again, the copy on `ivra-setup` must not count as enough: the next
  // call has to bring main itself up to date.
  rmSync(hook)
  expect(await commitSetupChanges(project.path, noLogin)).toEqual({ hasOrigin: true, pushed: true })
  expect(project.git('-C', origin, 'rev-parse', 'main')).toBe(project.git('rev-parse', 'HEAD'))
})

/** `path` and the clone `other` of the same origin, which has the set-up files of `other` already. */
async function createProjectOfTwoComputers() {
  const project = await createRepository({ 'notes.txt': '' })
  const { git } = project
  const [origin, other] = [addOrigin(project), temporaryFolder()]
  git('clone', '--quiet', origin, other)
  // SETUP has other text for this path. Both histories add the same file with different content,
  // so a plain rebase of one onto the other would stop at a conflict.
  writeFiles(other, { '.ivra/workflows.json': '{ "version": "2" }' })
  git('-C', other, 'add', '.ivra')
  git('-C', other, '-c', 'user.name=Ada', '-c', 'user.email=ada@example.com', 'commit', '--quiet', '-m', 'Set up')
  git('-C', other, 'push', '--quiet')
  return { ...project, other }
}

it('names a command that replaces the commit with the set-up of another computer', async () => {
  const { path, git, other } = await createProjectOfTwoComputers()
  // `notes.txt` is tracked and now has an uncommitted edit. The command has to discard the local
  // set-up commit and yet keep this edit, which rules out a hard reset.
  writeFiles(path, { ...SETUP, 'notes.txt': 'Unfinished' })

  const { pushProblem, command = '' } = await commitSetupChanges(path, noLogin)
  expect(pushProblem).toContain('from another computer')
  execFileSync('sh', ['-c', command], { cwd: path, stdio: 'pipe' })
  // Equal hashes mean that the local commit was replaced, not merged or rebased on top.
  expect(git('rev-parse', 'main')).toBe(git('-C', other, 'rev-parse', 'main'))
  expect(git('diff', '--name-only')).toBe('notes.txt')
  expect(await commitSetupChanges(path, noLogin)).toEqual({ hasOrigin: false, pushed: false })
})

it('names no command that would drop a commit which the user has pushed to another branch', async () => {
  const { path, git, commit } = await createProjectOfTwoComputers()
  await commit('main', { 'fix.txt': '' })
  // The commit is on the origin now, but on `fix` and not on main. Moving the local main to the
  // other computer's set-up would still take it off main, so the command has to be a rebase.
  git('push', '--quiet', 'origin', 'main:fix')
  writeFiles(path, SETUP)

  expect((await commitSetupChanges(path, noLogin)).command).toMatch(/^git pull --rebase /)
})

it.each([
  {
    obstacle: 'a hook',
    prepare: ({ path }: TestRepository) => {
      const hook = '#!/bin/sh\necho No ticket >&2\nexit 1\n'
      writeFileSync(join(path, '.git', 'hooks', 'commit-msg'), hook, { mode: 0o755 })
    },
    reason: 'No ticket',
  },
  {
    obstacle: 'a sparse checkout',
    // Cone mode keeps the files at the top level and those in `src`. `.mcp.json` is therefore
    // inside, while `.ivra` and `.claude` are outside, where a plain `git add` refuses them.
    prepare: ({ git }: TestRepository) => git('sparse-checkout', 'set', '--cone', 'src'),
    reason: 'This sparse checkout leaves out',
  },
])('names a command that commits the files past $obstacle', async ({ prepare, reason }) => {
  const repository = await createRepository()
  const { path, git } = repository
  prepare(repository)
  writeFiles(path, { ...SETUP, 'half-done.ts': 'const' })
  git('add', 'half-done.ts')

  // A failed commit rejects, and the error carries the command as a property beside its message.
  // Should the call succeed instead, `message` would be undefined and the next check would fail.
  const { message, command } = await commitSetupChanges(path, noLogin).catch((error) => error)
  expect(message).toContain(reason)
  execFileSync('sh', ['-c', command], { cwd: path })
  expect(git('show', '--name-only', '--format=')).toBe('.claude/settings.json\n.ivra/workflows.json\n.mcp.json')
})

// Ignored files are passed over without an error as long as another one can be committed. The last
// test covers the case where none is left.
it.each([
  { ignored: '.claude/settings.local.json', committed: ['.claude/settings.json', '.ivra/workflows.json', '.mcp.json'] },
  { ignored: '.claude\n.mcp.json', committed: ['.ivra/workflows.json'] },
])('commits $committed when the repository ignores $ignored', async ({ ignored, committed }) => {
  const { path, git } = await createRepository({ '.gitignore': ignored })
  writeFiles(path, SETUP)

  expect(await commitSetupChanges(path, noLogin)).toEqual({ hasOrigin: false, pushed: false })
  expect(git('show', '--name-only', '--format=').split('\n')).toEqual(committed)
})

it("commits its own files beside one of the user's that cannot be read", async () => {
  const { path, git } = await createRepository()
  // The comment makes this invalid JSON, so it cannot be worked out which entries are the user's.
  // That file stays out, and it does not stop the other two.
  writeFiles(path, { ...SETUP, '.mcp.json': '{ // mine\n}' })
  await commitSetupChanges(path, noLogin)
  expect(git('show', '--name-only', '--format=')).toBe('.claude/settings.json\n.ivra/workflows.json')
})

it.each([
  {
    obstacle: 'a hook that refuses it',
    prepare: ({ path }: TestRepository) =>
      writeFileSync(join(path, '.git', 'hooks', 'pre-commit'), '#!/bin/sh\necho No >&2\nexit 1\n', { mode: 0o755 }),
    message: 'No',
  },
  {
    obstacle: 'a sparse checkout',
    prepare: ({ git }: TestRepository) => git('sparse-checkout', 'set', '--cone', 'src'),
    message: 'This sparse checkout leaves out',
  },
  {
    obstacle: 'no branch',
    prepare: ({ git }: TestRepository) => git('checkout', '--quiet', '--detach'),
    message: 'No branch is checked out',
  },
  {
    obstacle: 'an unfinished merge',
    // Both sides get a commit without file changes. Their histories diverge, so git cannot
    // fast-forward, and `--no-commit` leaves the merge open with nothing in conflict.
    prepare: ({ git }: TestRepository) => {
      git('branch', 'other')
      git('commit', '--quiet', '--allow-empty', '--message', 'Ours')
      const theirs = git('commit-tree', 'other^{tree}', '-p', 'other', '-m', 'Theirs')
      git('merge', '--quiet', '--no-commit', theirs)
    },
    message: 'Finish the merge first',
  },
  {
    obstacle: 'an unfinished rebase',
    // The `false` command fails after the commit is replayed, which stops the rebase halfway and
    // makes git exit with an error, hence `toThrow`. Without `--force-rebase` git would find the
    // branch up to date and replay nothing.
    prepare({ git }: TestRepository) {
      git('commit', '--quiet', '--allow-empty', '--message', 'Ours')
      expect(() => git('rebase', '--quiet', '--force-rebase', '--exec', 'false', 'HEAD~1')).toThrow()
    },
    message: 'Finish the rebase first',
  },
  {
    obstacle: 'a missing Git LFS',
    // A required filter whose program is missing makes `git add` fail for the files it matches.
    // The pattern covers `*.json`, so staging `half-done.ts` below still works. In `.git/info` the
    // attributes add no file to the work tree.
    prepare: ({ path, git }: TestRepository) => {
      git('config', 'filter.lfs.clean', 'git-lfs-that-is-missing clean')
      git('config', 'filter.lfs.required', 'true')
      writeFiles(path, { '.git/info/attributes': '*.json filter=lfs' })
    },
    message: 'Install it from https://git-lfs.com',
  },
])('changes nothing when $obstacle prevents the commit', async ({ prepare, message }) => {
  const repository = await createRepository()
  const { path, git } = repository
  prepare(repository)
  writeFiles(path, { ...SETUP, 'half-done.ts': 'const' })
  git('add', 'half-done.ts')
  // Read after `prepare`, because the merge and rebase rows add commits of their own.
  const before = git('rev-parse', 'HEAD')

  await expect(commitSetupChanges(path, noLogin)).rejects.toThrow(message)
  expect(git('diff', '--cached', '--name-only')).toBe('half-done.ts')
  expect(git('rev-parse', 'HEAD')).toBe(before)
})

// The last hook needs two attempts. At first `grep` finds `{}`, so the hook formats the files and
// exits with 1. On the next attempt the staged files hold `[]`, `grep` finds nothing and the hook
// exits with 0.
it.each([
  { result: 'adds them again', hook: 'sed -i s/{}/[]/ $FILES; git add $FILES' },
  { result: 'also adds documentation', hook: 'sed -i s/{}/[]/ $FILES; date > docs.md; git add $FILES docs.md' },
  { result: 'leaves that uncommitted', hook: 'sed -i s/{}/[]/ $FILES' },
  { result: 'refuses the first commit', hook: 'grep -q {} $FILES || exit 0; sed -i s/{}/[]/ $FILES; exit 1' },
])('leaves no changes of its files behind when a hook formats them and $result', async ({ hook }) => {
  const { path, git } = await createRepository()
  // `half-done.ts` has the very text that the hooks replace and is staged, so it would be caught
  // up in the formatting if the hook saw the user's index.
  writeFiles(path, { ...SETUP, '.claude/settings.local.json': '', 'half-done.ts': '{}' })
  git('add', 'half-done.ts')
  const script = `#!/bin/sh\nFILES=$(git diff --cached --name-only)\n${hook}\n`
  writeFileSync(join(path, '.git', 'hooks', 'pre-commit'), script, { mode: 0o755 })

  await commitSetupChanges(path, noLogin)
  expect(git('show', 'HEAD:.mcp.json')).toBe('[]')
  // The two are the repository's first commit and the set-up. Formatting that a hook leaves
  // uncommitted must end up in the set-up commit, not in a third one.
  expect(git('log', '--format=%s').split('\n')).toHaveLength(2)
  expect(git('status', '--short')).toBe('A  half-done.ts\n?? .claude/settings.local.json')
})

it.each([
  { added: 'all tracked files', hook: 'git add --update' },
  { added: 'all files with one that it has generated', hook: 'date > docs.md; git add .', generated: ['docs.md'] },
  { added: 'a worktree', hook: 'git add trees' },
])("leaves the user's work out of its commit when a hook adds $added", async ({ hook, generated = [] }) => {
  const { path, git } = await createRepository({ 'cart.ts': '1', 'price.ts': '1' })
  // A worktree inside the project is a checkout of its own, which `git add trees` would record as
  // a link to a commit.
  git('worktree', 'add', '--quiet', 'trees/fix')
  writeFiles(path, { 'cart.ts': '2', 'new.ts': 'const' })
  git('add', 'cart.ts', 'new.ts')
  // `cart.ts` now has three states: 1 in HEAD, 2 in the index and 3 on disk. A hook's `git add
  // --update` would turn the staged 2 into 3, so the index has to be kept apart from what the hook
  // does.
  writeFiles(path, { 'cart.ts': '3', 'price.ts': '2', 'notes.txt': 'mine', '.claude/settings.local.json': 'secret' })
  const readWork = () => [git('status', '--short', '--untracked-files=all'), git('diff', '--cached'), git('diff')]
  // Read before SETUP is written. For the comparison at the end to hold, the set-up files must be
  // committed and clean, and a file that the hook generated must not show up as a change either.
  const before = readWork()
  writeFiles(path, SETUP)
  for (const [name, script] of [
    ['pre-commit', hook],
    ['prepare-commit-msg', 'echo "Ticket: SHOP-1" >> "$1"'],
    ['commit-msg', 'echo "Signed: $(git hash-object "$1")" >> "$1"'],
  ] as const) {
    writeFileSync(join(path, '.git', 'hooks', name), `#!/bin/sh\n${script}\n`, { mode: 0o755 })
  }

  await commitSetupChanges(path, noLogin)
  const committed = ['.claude/settings.json', '.ivra/workflows.json', '.mcp.json', ...generated]
  expect(git('show', '--name-only', '--format=').split('\n')).toEqual(committed)
  // One match each shows that what the message hooks append survives and is not appended a second
  // time, even where files have to be taken out of the commit again.
  expect(git('log', '--format=%B').match(/^(Ticket|Signed): /gm)).toEqual(['Ticket: ', 'Signed: '])
  expect(readWork()).toEqual(before)
})

it('publishes no file that is edited while a hook runs that adds all changes', async () => {
  const project = await createRepository({ 'notes.txt': 'public' })
  const { path, git } = project
  const origin = addOrigin(project)
  // The hook's own write plays the part of an edit made while it runs. `notes.txt` had no change
  // beforehand, so unlike in the test above there is no earlier state that tells it from the
  // hook's work. The push is held back and names the file.
  const hook = '#!/bin/sh\necho private > notes.txt\ngit add --update\n'
  writeFileSync(join(path, '.git', 'hooks', 'pre-commit'), hook, { mode: 0o755 })
  writeFiles(path, SETUP)

  const pushProblem = expect.stringContaining('A git hook added notes.txt')
  expect(await commitSetupChanges(path, noLogin)).toMatchObject({ pushed: false, pushProblem })
  expect(git('-C', origin, 'show', 'main:notes.txt')).toBe('public')
})

it('does not hold the project up while a hook runs', async () => {
  const { path, git } = await createRepository()
  // Marker files inside `.git` do not appear as changes of the project.
  const [begun, goOn] = [join(path, '.git', 'begun'), join(path, '.git', 'go-on')]
  const hook = `#!/bin/sh\ntouch '${begun}'\nuntil [ -e '${goOn}' ]; do sleep 0.05; done\n`
  writeFileSync(join(path, '.git', 'hooks', 'pre-commit'), hook, { mode: 0o755 })
  writeFiles(path, SETUP)

  const commit = commitSetupChanges(path, noLogin)
  await expect.poll(() => existsSync(begun)).toBe(true)
  // The hook waits for `go-on`, which is written after this call. If the call waited for the
  // running commit, neither could finish. Nor may it take the running set-up for an interrupted
  // one and unstage it, as the commit still has to succeed.
  await unstageInterruptedSetup(path)
  writeFileSync(goOn, '')
  await commit
  expect(git('log', '-1', '--format=%s')).toBe('chore: configure ivra agent directory')
})

it.each([
  { left: 'only written', leave() {}, rest: { isCommitted: false } },
  {
    left: 'staged',
    leave({ path, git }: TestRepository) {
      git('add', '.ivra', '.mcp.json')
      // Names the paths that the killed run had staged, one per line. The next run needs this to
      // take them out of the index, which the check for an empty staged diff below expects.
      writeFileSync(join(path, '.git', 'ivra-setup-staged'), '.ivra\n.mcp.json')
    },
    rest: { isCommitted: false },
  },
  {
    left: 'committed',
    leave({ git }: TestRepository) {
      git('add', '.ivra', '.mcp.json', '.claude/settings.json')
      git('commit', '--quiet', '--message', 'chore: configure ivra agent directory')
    },
    rest: { isCommitted: true, command: 'git push --set-upstream origin main' },
  },
])('tells once what a killed run has left to do when the files are $left', async ({ leave, rest }) => {
  const repository = await createRepository()
  const { path, git } = repository
  addOrigin(repository)
  await noteNewSetup(path)
  writeFiles(path, { ...SETUP, 'half-done.ts': 'const' })
  leave(repository)
  // Within the same run the set-up still counts as under way, so there is nothing to tell yet.
  expect(await takeUnfinishedSetup(path)).toBeUndefined()

  vi.resetModules()
  const nextRun: typeof import('./setup-commit') = await import('./setup-commit')
  const unfinished = await nextRun.takeUnfinishedSetup(path)
  expect(unfinished).toMatchObject(rest)
  expect(git('diff', '--cached', '--name-only')).toBe('')
  // The first answer uses the note up, so the user is not told again.
  expect(await nextRun.takeUnfinishedSetup(path)).toBeUndefined()
  execFileSync('sh', ['-c', unfinished?.command ?? ''], { cwd: path, stdio: 'pipe' })
  expect(git('show', '--name-only', '--format=')).toBe('.claude/settings.json\n.ivra/workflows.json\n.mcp.json')
})

it('has nothing to tell after a set-up that was committed, or that the repository already had', async () => {
  const project = await createRepository()
  await noteNewSetup(project.path)
  writeFiles(project.path, SETUP)
  await commitSetupChanges(project.path, noLogin)
  const restored = await createRepository({ '.ivra/workflows.json': '{}' })
  await noteNewSetup(restored.path)
  // The workflow file was in the repository when the set-up was noted, so changing it later does
  // not make this a new set-up.
  writeFiles(restored.path, { '.ivra/workflows.json': '{ }' })

  vi.resetModules()
  const nextRun: typeof import('./setup-commit') = await import('./setup-commit')
  for (const { path } of [project, restored]) expect(await nextRun.takeUnfinishedSetup(path)).toBeUndefined()
})

it('offers to commit a script that an earlier version of Ivra has updated, but not one that the user has edited', async () => {
  const shim = '.ivra/scripts/mcp-bridge-shim.mjs'
  const { path, git } = await createRepository({ [shim]: '// Older' })
  writeFiles(path, { [shim]: '// Edited' })
  expect(await takeUnfinishedSetup(path)).toBeUndefined()

  // Text equal to the shipped script is what marks the change as Ivra's and not the user's. The
  // path is relative, so the tests must run from the root of the repository.
  writeFiles(path, { [shim]: readFileSync(join('resources/ivra/scripts', basename(shim)), 'utf8') })
  writeFiles(path, { '.ivra/guardrails/lint.yml': 'half done' })
  const { command = '' } = (await takeUnfinishedSetup(path)) ?? {}
  const byButton = () => commitSetupChanges(path, noLogin)
  const byHand = async () => execFileSync('sh', ['-c', command], { cwd: path, stdio: 'pipe' })
  for (const commit of [byButton, byHand]) {
    await commit()
    expect(git('show', '--name-only', '--format=')).toBe(shim)
    // A mixed reset takes the commit back and leaves the files as they are, so the command run by
    // hand starts from the same changes as the button did.
    git('reset', '--quiet', 'HEAD^')
  }
  await byButton()
  expect(await takeUnfinishedSetup(path)).toBeUndefined()
})

it.each([
  { result: 'adds it again', rest: 'git add $SHIM' },
  { result: 'leaves that uncommitted', rest: '' },
  { result: 'refuses the first commit', rest: 'git diff --quiet -- $SHIM' },
])('makes no empty commit, and pushes none of the user, when a hook formats a script back and $result', async (row) => {
  const shim = '.ivra/scripts/mcp-bridge-shim.mjs'
  const project = await createRepository({ [shim]: '// Formatted' })
  const { path, git } = project
  const origin = addOrigin(project)
  // This commit is not on the origin. When the hook leaves nothing to commit, a push would publish
  // it all the same, which the comparison of both logs rules out.
  await project.commit('main', { 'private.txt': 'mine' })
  writeFiles(path, { [shim]: readFileSync(join('resources/ivra/scripts', basename(shim)), 'utf8') })
  // The hook restores exactly what HEAD has, so a commit would be empty. In the last row `git diff
  // --quiet` fails at first, since the new script is staged and the formatted one is on disk. Once
  // the formatted text is staged too, it passes.
  const hook = `#!/bin/sh\nSHIM=${shim}\nprintf '// Formatted' > $SHIM\n${row.rest}\n`
  writeFileSync(join(path, '.git', 'hooks', 'pre-commit'), hook, { mode: 0o755 })

  const commits = () => [git('log', '--format=%s'), git('-C', origin, 'log', '--format=%s')]
  const before = commits()
  await commitSetupChanges(path, noLogin)
  expect(commits()).toEqual(before)
  expect(git('status', '--porcelain')).toBe('')
})

it('leaves what is staged alone when all setup files hold changes of the user', async () => {
  const { path, git } = await createRepository()
  writeFiles(path, { '.mcp.json': '{ "mcpServers": { "shop": {} } }', 'half-done.ts': 'const' })
  git('add', 'half-done.ts')
  await expect(commitSetupChanges(path, noLogin)).rejects.toThrow('The setup files have no changes to commit')
  expect(git('diff', '--cached', '--name-only')).toBe('half-done.ts')
})

it('commits where git refuses files whose line ends it would change', async () => {
  const { path, git } = await createRepository()
  // With both settings on, `git add` refuses a file with bare line feeds, because checking it out
  // again would give it other line ends.
  git('config', 'core.autocrlf', 'true')
  git('config', 'core.safecrlf', 'true')
  writeFiles(path, { '.ivra/scripts/shim.mjs': 'import()\n' })
  await commitSetupChanges(path, noLogin)
  expect(git('show', '--name-only', '--format=')).toBe('.ivra/scripts/shim.mjs')
})

it('says why there is nothing to commit', async () => {
  const { path } = await createRepository({ '.gitignore': '.ivra' })
  // The two messages tell two cases apart: no set-up file exists yet, or the files exist but are
  // ignored.
  await expect(commitSetupChanges(path, noLogin)).rejects.toThrow('No setup files found to commit')
  writeFiles(path, { '.ivra/workflows.json': '{}' })
  await expect(commitSetupChanges(path, noLogin)).rejects.toThrow('.gitignore leaves them out')
})
