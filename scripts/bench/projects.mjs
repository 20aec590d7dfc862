import { execFile, execFileSync } from 'node:child_process'
import { linkSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { promisify } from 'node:util'
import { RepositoryWindowService } from '@shared/schema/havrindel/v1/repository_window_pb'
import { IvraDirectoryService } from '@shared/schema/havrindel/v2/ivra_directory_pb'
import { median } from './median.mjs'
import { withProgram } from './program.mjs'

const FILES = 50_000
const WORKTREES = 20
const ROUNDS = 3
const READING_LIMIT_MS = 120_000

/** Adding and opening a large repository, and what its agents' worktrees cost. Other programs only add to the times. */
export async function measure(folder) {
  const repository = join(folder, 'repository')
  createRepository(repository)
  // Each round adds six.
  await addLinkedWorktrees(repository, join(folder, 'linked'), WORKTREES - 6)

  const rounds = []
  for (let round = 0; round < ROUNDS; round++) {
    const place = join(folder, `round-${round}`)
    rounds.push(
      await withProgram(join(place, 'home'), (program) => measureProject(program, { repository, place, round })),
    )
    await removeWorktrees(repository, basename(place))
    git(repository, 'reset', '--quiet', '--hard', 'begin')
  }
  await removeWorktrees(repository, 'linked')

  const block = (name) => [`${Math.min(...rounds.map((figures) => figures[name])).toFixed(0)} ms`, '50 ms']
  const ratio = median(rounds.map(({ tabs, plain }) => tabs / plain))
  return [
    [`Longest block of the main process: adding ${FILES} files`, ...block('adding')],
    ['… opening the window of that project', ...block('opening')],
    [`… reading the states of its ${WORKTREES} worktrees`, ...block('reading')],
    ['Creating three worktrees, beside plain git', `${ratio.toFixed(2)} ×`, '1.3 ×'],
  ]
}

async function measureProject({ call, longestBlock, openProject }, { repository, place, round }) {
  const projects = RepositoryWindowService.method
  const ivraDirectory = IvraDirectoryService.method

  const addPlainWorktrees = () => {
    for (const n of [1, 2, 3]) addWorktree(repository, join(place, `${n}`), `plain-${round}-${n}`)
  }
  // In turn, since the machine may grow slower or faster meanwhile.
  let plain = round % 2 === 0 ? await time(addPlainWorktrees) : 0
  await longestBlock()
  const added = await call(projects.createRepository, { directoryPath: repository, vcsUsername: 'bench' })
  const { id } = added.repository
  const adding = await longestBlock()
  const tabs = await time(() => call(projects.listTabs, { repositoryWindowId: id }))
  plain ||= await time(addPlainWorktrees)

  await longestBlock()
  const setUpDirectory = async () => {
    await call(ivraDirectory.syncIvraDirectory, { directoryPath: repository })
    await call(ivraDirectory.commitSetupChanges, { directoryPath: repository })
  }
  const [page] = await Promise.all([openProject(id), setUpDirectory()])
  const opening = await longestBlock()

  // Someone works in a worktree that is not watched yet, so all are looked for.
  writeFileSync(join(place, '1', 'new.ts'), '')
  git(join(place, '1'), 'add', 'new.ts')
  // Not `waitForFunction`, which takes the promise of an asynchronous check for success.
  const countStates = () => page.evaluate(async () => (await WindowBridge.git.getAllWorktreeStatus()).length)
  const giveUpAt = Date.now() + READING_LIMIT_MS
  while ((await countStates()) < WORKTREES + 1) {
    if (Date.now() > giveUpAt) throw new Error(`Only ${await countStates()} worktrees have a state.`)
    await sleep(100)
  }
  return { plain, tabs, adding, opening, reading: await longestBlock() }
}

function createRepository(path) {
  for (let part = 0; part < FILES / 100; part++) {
    const folder = join(path, 'src', `part-${part}`)
    mkdirSync(folder, { recursive: true })
    for (let n = 0; n < 100; n++) {
      const lines = '// A line as source files have them\n'.repeat(5 + ((part + n) % 60))
      writeFileSync(join(folder, `file-${n}.ts`), `export const name = '${part}-${n}'\n${lines}`)
    }
  }
  git(path, 'init', '--quiet', '--initial-branch=main')
  // Files above that size go straight into one pack, as in a repository that was cloned.
  git(path, '-c', 'core.bigFileThreshold=1', 'add', '.')
  git(path, '-c', 'user.name=Test', '-c', 'user.email=test@example.com', 'commit', '--quiet', '-m', 'Begin')
  git(path, 'tag', 'begin')
}

function addWorktree(repository, path, branch) {
  git(repository, 'worktree', 'add', '-b', branch, path, 'main')
}

/** Worktrees whose files are hard links to the repository's own, which saves writing gigabytes. */
async function addLinkedWorktrees(repository, folder, count) {
  const paths = Array.from({ length: count }, (_, n) => join(folder, `${n + 1}`))
  const entries = readdirSync(join(repository, 'src'), { recursive: true, withFileTypes: true })
  for (const path of paths) {
    git(repository, 'worktree', 'add', '--no-checkout', '-b', `agent-${basename(path)}`, path, 'main')
    for (const entry of entries) {
      const source = join(entry.parentPath, entry.name)
      const target = path + source.slice(repository.length)
      if (entry.isDirectory()) mkdirSync(target, { recursive: true })
      else linkSync(source, target)
    }
  }
  // The indexes come last, because each new link changes the ctime of a file.
  await Promise.all([repository, ...paths].map((cwd) => startGit(cwd, 'reset', '--quiet')))
}

/** Those below a folder of this name. git deletes many files much faster than Node does. */
async function removeWorktrees(repository, folderName) {
  const { stdout } = await startGit(repository, 'worktree', 'list', '--porcelain')
  const paths = stdout.match(new RegExp(`(?<=^worktree ).*/${folderName}/.*`, 'gm'))
  // One at a time: git fails when another worktree's record disappears while it reads the list.
  for (const path of paths) await startGit(repository, 'worktree', 'remove', '--force', path)
}

function startGit(directory, ...args) {
  return promisify(execFile)('git', args, { cwd: directory })
}

function git(directory, ...args) {
  execFileSync('git', args, { cwd: directory, stdio: 'pipe' })
}

async function time(work) {
  const start = performance.now()
  await work()
  return performance.now() - start
}
