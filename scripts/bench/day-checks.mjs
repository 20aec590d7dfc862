import { execFileSync } from 'node:child_process'
import { existsSync, readdirSync, readFileSync, readlinkSync, statSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { fileOf, SHARED_FILE } from './day-issues.mjs'

// Checks from outside the program: in git, on the disk and in the process table.

const gitLines = (directory, ...args) =>
  execFileSync('git', ['-C', directory, ...args], { encoding: 'utf8' })
    .split('\n')
    .filter(Boolean)

/** Counts the commits on the project's base branch that have changed the issue's files. */
export function countMerges({ mergedInto, base }, { title }) {
  return gitLines(mergedInto, 'log', '--first-parent', '--format=%H', base, '--', `work/${title}`).length
}

/** Lists the files that agents wrote for a merged issue and that the base branch lacks. */
export function findLostWork({ mergedInto, base }, issue) {
  const files = gitLines(mergedInto, 'ls-tree', '-r', '--name-only', base, 'work')
  const rounds = Array.from({ length: issue.rejections + 1 }, (_, round) => fileOf(issue, round))
  const lost = rounds.filter((file) => !files.includes(file))
  const lines = gitLines(mergedInto, 'show', `${base}:${SHARED_FILE}`)
  return issue.sharesFile && !lines.includes(issue.title) ? [...lost, `${issue.title} in ${SHARED_FILE}`] : lost
}

/** The same for an unfinished issue, whose file must still lie in its agent's worktree. */
export function findLostDraft(project, issue) {
  const file = fileOf(issue, 0)
  return worktreesOf(project).some((worktree) => existsSync(join(worktree, file))) ? [] : [file]
}

/** The worktrees that git knows, and the folders beside them that it does not. */
export function worktreesOf({ directory }) {
  const known = gitLines(directory, 'worktree', 'list', '--porcelain')
    .filter((line) => line.startsWith('worktree '))
    .map((line) => line.slice('worktree '.length))
    .slice(1)
  const parents = new Set(known.filter((path) => !path.includes('ivra-merge-')).map(dirname))
  return [
    ...new Set([...known, ...[...parents].flatMap((parent) => readdirSync(parent).map((name) => join(parent, name)))]),
  ]
}

/** Ivra's worktrees for merges, and its other files since `lastStart`: a killed program cannot remove what it was using. */
export function findTemporaryFiles(folder, lastStart) {
  const isRecent = (name) => statSync(join(folder, name), { throwIfNoEntry: false })?.mtimeMs > lastStart
  return readdirSync(folder).filter(
    (name) => name.startsWith('ivra-merge-') || (name.startsWith('ivra-') && isRecent(name)),
  )
}

/** The processes that descend from a program with this home folder, even when their parent has ended. */
export function processesOf(home) {
  return readdirSync('/proc').flatMap((id) => {
    try {
      const read = (name) => readFileSync(`/proc/${id}/${name}`, 'utf8').split('\0')
      const command = read('cmdline').join(' ')
      // The browser's helpers overwrite their environment.
      if (!/^\d+$/.test(id) || !(read('environ').includes(`HOME=${home}`) || command.includes(`${home}/data`)))
        return []
      const cwd = readlinkSync(`/proc/${id}/cwd`)
      return { id: Number(id), command, cwd, isAgent: command.startsWith(join(home, 'bin', 'claude')) }
    } catch {
      return [] // It has just ended, or is no process.
    }
  })
}

export const countOpenFiles = (processId) => readdirSync(`/proc/${processId}/fd`).length
