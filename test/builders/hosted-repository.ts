import { execFileSync } from 'node:child_process'
import { mkdirSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { writeFiles } from './files'
import { serveGit } from './git-server'
import { Reply, type StandIn } from './stand-in'
import { temporaryFolder } from './temporary-folder'

export const TIME = '2026-01-02T03:04:05Z'

export interface HostedPullRequest {
  number: number
  title: string
  body: string
  head: string
  base: string
  state: 'open' | 'merged' | 'closed'
  author: string
  draft: boolean
  isApproved: boolean
  /** The repository of its branch, such as "mallory/shop", when that is a fork. */
  fork?: string
  /** The head at the time of the merge. */
  mergedCommit?: string
  /** Replaces members of the host's answer. */
  answer?: object
}

export interface HostedComment {
  id: number
  number: number
  body: string
  author: string
  place?: { path: string; line: number; startLine?: number; oldLine?: number }
  /** The head of the pull request at that time. */
  commit?: string
  /** The commit that it is about, when that is an earlier one. */
  onCommit?: string
}

/** Told what happens to pull requests through the host's API. */
type PullRequestFollower = (pr: HostedPullRequest, event: 'opened' | 'ready' | 'merged') => void

export type HostedRepository = ReturnType<typeof createHostedRepository>

/** Creates the data of a source-control stand-in: the bare repository acme/shop, its pull requests and their comments. */
export function createHostedRepository(nextNumber?: () => number) {
  const folder = temporaryFolder()
  const path = join(folder, 'acme', 'shop.git')
  const env = { ...process.env, GIT_DIR: path, GIT_INDEX_FILE: join(folder, 'index') }
  const run = (args: string[], input?: string) =>
    execFileSync('git', args, { env, input, encoding: 'utf8', stdio: 'pipe' }).trim()
  const git = (...args: string[]) => run(args)
  /** Undefined when git fails. */
  function tryGit(...args: string[]): string | undefined {
    try {
      return git(...args)
    } catch {}
  }
  // What `git init --bare` would write, without a process in each test.
  writeFiles(path, {
    HEAD: 'ref: refs/heads/main\n',
    config:
      '[core]\nrepositoryformatversion = 0\nbare = true\n[user]\nname = Host\nemail = host@example.com\n[receive]\nautogc = false\n',
  })
  for (const name of ['objects', 'refs/heads']) mkdirSync(join(path, name), { recursive: true })

  const answers = new Map<string, string | undefined>()
  /** For questions about commit ids, whose answers never change. Starting git for each would make the tests slow. */
  function askOnce(...args: string[]): string | undefined {
    if (!answers.has(`${args}`)) answers.set(`${args}`, tryGit(...args))
    return answers.get(`${args}`)
  }
  /** Refs are never packed here. */
  function headOf(branch: string): string | undefined {
    const file = join(path, 'refs', 'heads', branch)
    return statSync(file, { throwIfNoEntry: false })?.isFile() ? readFileSync(file, 'utf8').trim() : undefined
  }

  const pulls: HostedPullRequest[] = []
  const comments: HostedComment[] = []
  const followers: PullRequestFollower[] = []
  const commitOf = (pr: HostedPullRequest) => pr.mergedCommit ?? headOf(pr.head) ?? ''
  const setBranch = (branch: string, commit: string) => void git('update-ref', `refs/heads/${branch}`, commit)
  const deleteBranch = (branch: string) => void git('update-ref', '-d', `refs/heads/${branch}`)
  const writeBlob = (content: string) => run(['hash-object', '-w', '--stdin'], content)
  const endsOf = (pr: HostedPullRequest) => [headOf(pr.base) ?? '', commitOf(pr)]
  const mergedTree = (pr: HostedPullRequest) => askOnce('merge-tree', '--write-tree', ...endsOf(pr))
  const diffOf = (pr: HostedPullRequest) => askOnce('diff', endsOf(pr).join('...')) ?? ''

  /** Each commit is made a minute after its parent. */
  function timeOf(commit: string, seconds = 0): string {
    const minutes = Number(askOnce('rev-list', '--count', commit))
    return new Date(Date.parse(TIME) + (60 * minutes + seconds) * 1000).toISOString()
  }

  function writeTree(base: string | undefined, blobs: { path: string; sha: string }[]): string {
    git('read-tree', base ?? '--empty')
    for (const blob of blobs) git('update-index', '--add', '--cacheinfo', '100644', blob.sha, blob.path)
    return git('write-tree')
  }

  function writeCommit(tree: string, parents: string[], message: string): string {
    return git('commit-tree', tree, ...parents.flatMap((parent) => ['-p', parent]), '-m', message)
  }

  return {
    ...{ path, git, pulls, comments, headOf, commitOf, timeOf, setBranch, deleteBranch, diffOf },
    ...{ writeBlob, writeTree, writeCommit },
    /** Trackers move issues by themselves when their pull requests are opened or merged. */
    follow: (follower: PullRequestFollower) => void followers.push(follower),
    tell(...event: Parameters<PullRequestFollower>): void {
      for (const follow of followers) follow(...event)
    },
    hasFile: (branch: string, file: string) => tryGit('cat-file', '-e', `${branch}:${file}`) !== undefined,
    mergeBaseOf: (pr: HostedPullRequest) => askOnce('merge-base', ...endsOf(pr)),
    canMerge: (pr: HostedPullRequest) => pr.state === 'open' && mergedTree(pr) !== undefined,

    /** Lets git reach the repository at `<url>/acme/shop.git` with one of the tokens. Returns the logins that came. */
    serve(standIn: StandIn, tokens: Set<string>): string[] {
      const { listener, passwords } = serveGit(folder, tokens)
      standIn.mount('/acme/shop.git/', listener)
      return passwords
    },

    commit(branch: string, parent: string | undefined, files: { path: string; content: string }[], message: string) {
      const blobs = files.map(({ path, content }) => ({ path, sha: writeBlob(content) }))
      const commit = writeCommit(writeTree(parent, blobs), parent ? [parent] : [], message)
      setBranch(branch, commit)
      return commit
    },

    changesOf(pr: HostedPullRequest) {
      return diffOf(pr)
        .split(/^diff --git /m)
        .slice(1)
        .map((text) => ({
          path: / b\/(.*)/.exec(text)?.[1] ?? '',
          oldPath: /^a\/(.*) b\//.exec(text)?.[1] ?? '',
          isNew: /^new file/m.test(text),
          hunks: /^@@.*/ms.exec(text)?.[0] ?? '',
        }))
    },

    /** The line's number before the change; undefined for an added line, and an error when there is no such line. */
    oldLineOf(pr: HostedPullRequest, path: string, line: number): number | undefined {
      const blame = git('blame', '--porcelain', `-L${line},${line}`, `${endsOf(pr)[0]}..${commitOf(pr)}`, '--', path)
      return /^boundary$/m.test(blame) ? Number(blame.split(' ')[1]) : undefined
    },

    open(fields: Pick<HostedPullRequest, 'head'> & Partial<HostedPullRequest>): HostedPullRequest {
      const number = nextNumber?.() ?? pulls.length + 1
      const defaults = { title: '', body: '', base: 'main', state: 'open', draft: false, isApproved: false } as const
      const pr = { ...defaults, author: 'ada', number, ...fields }
      pulls.push(pr)
      return pr
    },

    /** Throws a reply with status 404 when there is none. */
    find(number: unknown): HostedPullRequest {
      const pr = pulls.find((pr) => pr.number === Number(number))
      if (!pr) throw new Reply(404, { message: 'Not Found' })
      return pr
    },

    addComment(number: unknown, body: string, place?: HostedComment['place'], author = 'ada'): HostedComment {
      const pr = pulls.find((pr) => pr.number === Number(number))
      const comment = {
        id: 500 + comments.length,
        number: Number(number),
        body,
        author,
        place,
        commit: pr && commitOf(pr),
      }
      comments.push(comment)
      return comment
    },

    commentsOf: (number: unknown) => comments.filter((comment) => comment.number === Number(number)),

    merge(pr: HostedPullRequest, { isSquash = false, deletesBranch = false }): void {
      const commit = commitOf(pr)
      setBranch(pr.base, writeCommit(mergedTree(pr) ?? '', isSquash ? [pr.base] : [pr.base, commit], pr.title))
      Object.assign(pr, { state: 'merged', mergedCommit: commit })
      if (deletesBranch) deleteBranch(pr.head)
    },
  }
}
