import { execFileSync } from 'node:child_process'
import { appendFileSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join, relative } from 'node:path'
import { writeFiles } from './files'
import { temporaryFolder } from './temporary-folder'

export interface TestRepository {
  path: string
  /** Runs git in the repository and gives its trimmed output. */
  git(...args: string[]): string
  /** Commits files on a branch, which begins at the current commit when it is new, and stays there. */
  commit(branch: string, files: Record<string, string>): Promise<void>
}

/** What a new repository's folder holds, by the texts that were committed: relative paths, and no content for folders. */
const newRepositories = new Map<string, [path: string, content?: Buffer][]>()

/** A git repository in a folder of its own, with `files` committed on `main`. */
export async function createRepository(
  files: Record<string, string> = { 'README.md': 'Test' },
): Promise<TestRepository> {
  const path = temporaryFolder()
  const git = (...args: string[]) => execFileSync('git', args, { cwd: path, encoding: 'utf8', stdio: 'pipe' }).trim()
  const repository: TestRepository = {
    path,
    git,
    async commit(branch, changed) {
      if (readFileSync(join(path, '.git/HEAD'), 'utf8') !== `ref: refs/heads/${branch}\n`) {
        const known = git('branch', '--list', branch) !== ''
        git('checkout', '--quiet', ...(known ? [] : ['-b']), branch)
      }
      writeFiles(path, changed)
      git('add', '--all')
      git('commit', '--quiet', '--message', `Change ${Object.keys(changed).join(', ')}`)
    },
  }

  // Most tests begin with the same repository. A copy of it takes one process of git in place of four.
  const key = JSON.stringify(files)
  const known = newRepositories.get(key)
  if (known) {
    for (const [name, content] of known) {
      if (content) writeFileSync(join(path, name), content)
      else mkdirSync(join(path, name))
    }
    // git takes copied files for changed ones until it has compared them.
    git('update-index', '--refresh')
    return repository
  }
  git('init', '--quiet', '--initial-branch=main')
  appendFileSync(join(path, '.git/config'), SETTINGS)
  await repository.commit('main', files)
  newRepositories.set(key, readFolder(path))
  return repository
}

const SETTINGS = '[user]\nname = Test\nemail = test@example.com\n[commit]\ngpgsign = false\n'

/** Folders come before what they hold. */
function readFolder(folder: string): [path: string, content?: Buffer][] {
  const entries = readdirSync(folder, { recursive: true, withFileTypes: true })
  return entries
    .filter((entry) => !entry.name.endsWith('.sample'))
    .map((entry) => {
      const path = join(entry.parentPath, entry.name)
      return [relative(folder, path), entry.isFile() ? readFileSync(path) : undefined] as [string, Buffer?]
    })
    .sort(([a], [b]) => (a < b ? -1 : 1))
}

/** Pushes every branch to a new remote `origin`, and gives the remote's path. */
export function addOrigin({ git }: TestRepository): string {
  const origin = temporaryFolder()
  git('init', '--quiet', '--bare', '--initial-branch=main', origin)
  git('remote', 'add', 'origin', origin)
  git('push', '--quiet', '--all', '--set-upstream', 'origin')
  return origin
}
