import { execFileSync } from 'node:child_process'
import { writeFiles } from './files'
import { temporaryFolder } from './temporary-folder'

export interface TestRepository {
  path: string
  /** Runs git in the repository and gives its trimmed output. */
  git(...args: string[]): string
  /** Commits files on a branch, which begins at the current commit when it is new, and stays there. */
  commit(branch: string, files: Record<string, string>): Promise<void>
}

/** A git repository in a folder of its own, with `files` committed on `main`. */
export async function createRepository(
  files: Record<string, string> = { 'README.md': 'Test' },
): Promise<TestRepository> {
  const path = temporaryFolder()
  const git = (...args: string[]) => execFileSync('git', args, { cwd: path, encoding: 'utf8', stdio: 'pipe' }).trim()

  git('init', '--quiet', '--initial-branch=main')
  for (const [name, value] of Object.entries({ 'user.name': 'Test', 'user.email': 'test@example.com' })) {
    git('config', name, value)
  }
  git('config', 'commit.gpgsign', 'false')

  const repository: TestRepository = {
    path,
    git,
    async commit(branch, changed) {
      if (git('branch', '--show-current') !== branch) {
        const known = git('branch', '--list', branch) !== ''
        git('checkout', '--quiet', ...(known ? [] : ['-b']), branch)
      }
      writeFiles(path, changed)
      git('add', '--all')
      git('commit', '--quiet', '--message', `Change ${Object.keys(changed).join(', ')}`)
    },
  }
  await repository.commit('main', files)
  return repository
}

/** Pushes every branch to a new remote `origin`, and gives the remote's path. */
export function addOrigin({ git }: TestRepository): string {
  const origin = temporaryFolder()
  git('init', '--quiet', '--bare', '--initial-branch=main', origin)
  git('remote', 'add', 'origin', origin)
  git('push', '--quiet', '--all', '--set-upstream', 'origin')
  return origin
}
