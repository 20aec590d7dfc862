import { existsSync } from 'node:fs'
import { mkdir } from 'node:fs/promises'
import { dirname, resolve } from 'node:path'
import { type DatabaseConnection, inTransaction } from '@main/core/database/connection'
import { logger } from '@main/core/logging/logger'
import { git } from '@main/integrations'
import { addWorktree, removeWorktree } from '../git/worktrees'
import type { RepositoryRow } from '../records/repository-record'
import { chooseWorktreePlace, findStartPoint, type WorktreePlace } from './worktree-place'

/** A note about a worktree whose tab is not there yet. It outlives the program, should that end in between. */
interface Note extends WorktreePlace {
  projectId: string
  since: number
}

const NOTE_KEY = 'unfinished-worktree:'
const HOUR = 3_600_000

export type TabWorktrees = ReturnType<typeof createTabWorktrees>

/** Makes worktrees for new tabs, and clears away what is left of those that never got their tab. */
export function createTabWorktrees(connection: DatabaseConnection) {
  const underway = new Set<string>()

  /** `insertTab` runs in a transaction once the worktree is there. */
  async function add<T>(project: RepositoryRow, insertTab: (place: WorktreePlace) => T): Promise<T> {
    const [place, startPoint] = await Promise.all([
      chooseWorktreePlace(connection, project),
      findStartPoint(project.directory_path),
    ])
    const key = NOTE_KEY + place.path
    const note: Note = { ...place, projectId: project.id, since: Date.now() }
    underway.add(key)
    try {
      connection.run('INSERT INTO app_state (key, value) VALUES (?, ?)', key, JSON.stringify(note))
      await mkdir(dirname(place.path), { recursive: true })
      await addWorktree(project.directory_path, { branch: place.branch, targetPath: place.path, startPoint })
      return inTransaction(connection, () => {
        connection.run('DELETE FROM app_state WHERE key = ?', key)
        return insertTab(place)
      })
    } finally {
      underway.delete(key)
    }
  }

  async function removeLeftovers(project: RepositoryRow): Promise<void> {
    const sql = 'SELECT key, value FROM app_state WHERE substr(key, 1, ?) = ?'
    const rows = connection.queryAll<{ key: string; value: string }>(sql, NOTE_KEY.length, NOTE_KEY)
    for (const { key, value } of rows) {
      const note: Note = JSON.parse(value)
      if (note.projectId !== project.id || underway.has(key)) continue
      const isGone = await removeLeftover(project.directory_path, note).catch((error) => {
        logger.warn('git', 'worktree', `${note.path} was left by an earlier run and could not be removed`, `${error}`)
        return true
      })
      if (isGone) connection.run('DELETE FROM app_state WHERE key = ?', key)
    }
  }

  return { add, removeLeftovers }
}

/** False while git may still be working on it. */
async function removeLeftover(repository: string, { path, branch, since }: Note): Promise<boolean> {
  if (existsSync(path)) {
    // git locks a worktree until all files are there, and goes on when only the program was killed.
    const lock = await git(path, ['rev-parse', '--git-path', 'locked'])
    if (!existsSync(resolve(path, lock.stdout.trim()))) await removeWorktree(repository, path)
    else if (Date.now() - since < HOUR) return false
    else await git(repository, ['worktree', 'remove', '--force', '--force', path])
  }
  // git refuses this for a branch with commits of its own, or one that is still checked out.
  await git(repository, ['branch', '--delete', branch], { allow: [0, 1] })
  return true
}
