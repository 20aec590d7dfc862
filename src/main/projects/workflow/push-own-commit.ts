import { GitError, git } from '@main/core/git/git'
import { errorMessageOf } from '@shared/error-message'
import { WORKFLOW_PATH } from '../records/workflow-file'
import { notingRefusal } from '../remotes/refused-pushes'
import { type LoginFor, withRemoteLogin } from '../remotes/remote-login'

export interface PushOutcome {
  hasOrigin: boolean
  pushed: boolean
  /** Tells the user why origin did not get the commit, and what `command` does about it. */
  pushProblem?: string
  command?: string
}

/** Pushes the commit that is checked out, unless other commits or files would be published with it. */
export async function pushOwnCommit(directory: string, ownFiles: string[], loginFor: LoginFor): Promise<PushOutcome> {
  const origin = await git(directory, ['remote', 'get-url', 'origin'], { allow: [0, 2, 128] })
  if (origin.code !== 0) return { hasOrigin: false, pushed: false }

  const commit = (await git(directory, ['rev-parse', 'HEAD'])).stdout.trim()
  const branch = (await git(directory, ['symbolic-ref', '--short', 'HEAD'])).stdout.trim()
  const atOrigin = (args: string[]) => withRemoteLogin({ directory, loginFor }, (env) => git(directory, args, { env }))
  try {
    // The local copies of origin's branches may be missing, or come from an earlier address.
    const published: string[] = (await atOrigin(['ls-remote', '--heads', 'origin'])).stdout.match(/^\w+/gm) ?? []
    // Without the newer commits of others, git would not know which of the user's commits they contain.
    if (await lacksCommits(directory, published)) {
      await atOrigin(['fetch', '--no-tags', '--recurse-submodules=no', 'origin'])
    }
    if (await holdsOtherCommits(directory, commit, published)) {
      return {
        hasOrigin: true,
        pushed: false,
        pushProblem: `${branch} has other commits that are not on origin yet, and Ivra publishes only its own. Once all of them may be published:`,
        command: pushCommand(branch),
      }
    }
    const otherFile = await findOtherFile(directory, commit, ownFiles)
    if (otherFile) {
      return {
        hasOrigin: true,
        pushed: false,
        pushProblem: `A git hook added ${otherFile} to the commit, and Ivra publishes only its own files. Once all of it may be published:`,
        command: pushCommand(branch),
      }
    }
    // The user's configuration can add submodules to every push.
    const push = ['push', '--recurse-submodules=no', 'origin', `${commit}:refs/heads/${branch}`]
    await notingRefusal({ directory, into: branch }, () => atOrigin(push)).catch((error) => {
      // The user may have pushed it to another branch, of which a single-branch clone has no local copy.
      if (!published.includes(commit)) throw error
    })
    return { hasOrigin: true, pushed: true }
  } catch (error) {
    const isBehind = error instanceof GitError && error.result.stderr.includes('[rejected]')
    const otherSetup = isBehind && (await describeOtherSetup(directory, commit, branch))
    return { hasOrigin: true, pushed: false, ...(otherSetup || explainFailure(branch, error)) }
  }
}

/** A hook may have generated it, or added what the user has edited while it ran. */
async function findOtherFile(directory: string, commit: string, ownFiles: string[]): Promise<string | undefined> {
  const others = [':/', ...ownFiles.map((path) => `:(exclude)${path}`)]
  const options = ['-r', '--no-commit-id', '--name-only', '-z']
  return (await git(directory, ['diff-tree', ...options, commit, '--', ...others])).stdout.split('\0')[0]
}

async function lacksCommits(directory: string, commits: string[]): Promise<boolean> {
  const { stdout } = await git(directory, ['cat-file', '--batch-check'], { input: commits.join('\n') })
  return / missing$/m.test(stdout)
}

/** Whether a commit has ancestors that are in none of the `published` ones. */
async function holdsOtherCommits(directory: string, commit: string, published: string[]): Promise<boolean> {
  const input = [`${commit}^@`, ...published.map((id) => `^${id}`), ''].join('\n')
  // Ignores commits that were never fetched.
  const { stdout } = await git(directory, ['rev-list', '--ignore-missing', '--max-count=1', '--stdin'], { input })
  return stdout !== ''
}

type PushProblem = Pick<PushOutcome, 'pushProblem' | 'command'>

/** For a project that was set up elsewhere before `commit` did so here. Rebasing the commit could end in a conflict. */
async function describeOtherSetup(directory: string, commit: string, branch: string): Promise<PushProblem | undefined> {
  const published = `refs/remotes/origin/${branch}`
  const workflows = [`${commit}^`, published].map((before) => `${before}:./${WORKFLOW_PATH}`)
  const { stdout } = await git(directory, ['cat-file', '--batch-check'], { input: workflows.join('\n') })
  // The command drops earlier commits too, and the user may have pushed some to another branch only.
  if (!/ missing\n.+ blob /.test(stdout) || (await holdsOtherCommits(directory, commit, [published]))) return undefined
  return {
    pushProblem: 'origin has such files already, from another computer or a colleague. To use those instead:',
    command: `git fetch origin ${quote(branch)} && git rebase --autostash --onto FETCH_HEAD ${commit.slice(0, 12)}`,
  }
}

function explainFailure(branch: string, error: unknown): PushProblem {
  const output = error instanceof GitError ? error.result.stderr : ''
  if (output.includes('[remote rejected]')) {
    const reason = Array.from(output.matchAll(/^remote: *(?:error: *)?(.*[^\s.])/gm), ([, line]) => line).join('. ')
    return {
      pushProblem: `origin refuses pushes to ${branch}${reason && ` (${reason})`}. Agents can work all the same. To share the files with your team, open a pull request from a branch of their own. Once it is merged, run "git pull --rebase --autostash"; if that stops at a commit which the pull request contained, run "git rebase --skip". To push the branch:`,
      command: 'git push origin HEAD:refs/heads/ivra-setup',
    }
  }
  if (output.includes('[rejected]')) {
    return {
      pushProblem: `origin has newer commits on ${branch}. To get them, and push:`,
      command: `git pull --rebase --autostash origin ${quote(branch)} && ${pushCommand(branch)}`,
    }
  }
  const [, host] = /could not read (?:Username|Password) for '(.+)'/.exec(output) ?? []
  const reason = host ? `Neither Ivra nor git has a login for ${host}` : errorMessageOf(error)
  return { pushProblem: `${reason.replace(/\.$/, '')}. To push later:`, command: pushCommand(branch) }
}

export const pushCommand = (branch: string) => `git push --set-upstream origin ${quote(branch)}`
const quote = (text: string) => (/^[\w./-]+$/.test(text) ? text : `'${text.replaceAll("'", "'\\''")}'`)
