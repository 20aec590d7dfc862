import { existsSync } from 'node:fs'
import { mkdir } from 'node:fs/promises'
import { dirname } from 'node:path'
import { inTransaction } from '@main/core/database/connection'
import { git } from '@main/core/git/git'
import { gitPathOf } from '@main/core/git/git-path'
import { logger } from '@main/core/logging/logger'
import { addWorktree, removeWorktree } from '../git/worktrees'
import { deleteAppState, listAppState, setAppState } from '../records/app-state'
import type { RepositoryRow } from '../records/repository-record'
import type { NewTab } from '../records/tab-record'
import type { BranchNeeds } from './finished-branches'
import { clearLeftoversOfEarlierRun } from './leftovers'
import { chooseWorktreePlace, type WorktreePlace } from './worktree-place'

/** Stored while a worktree exists without its tab, so that it can be removed after a crash. */
interface Note extends Pick<WorktreePlace, 'targetPath' | 'branch'> {
  projectId: string
  since: number
  /** The tab, when it has a task. */
  tab?: TabWithTask
}

type TabWithTask = Omit<NewTab, 'repositoryWindowId'>

const NOTE_KEY = 'unfinished-worktree:'
/** How long a `git worktree add` may keep running after the program was killed. */
const PATIENCE_MS = 60_000

export type TabWorktrees = ReturnType<typeof createTabWorktrees>

/** Makes worktrees for new tabs, and clears away what is left of those that never got their tab. */
export function createTabWorktrees(needs: BranchNeeds) {
  const { connection, resolveWorkBase } = needs
  const underway = new Set<string>()
  const tabsWithTask = new Set<Promise<unknown>>()
  const tidiedProjects = new Set<string>()

  /** `insertTab` runs in a transaction once the worktree is there. */
  function add<T>(project: RepositoryRow, insertTab: (place: WorktreePlace) => T, tab?: TabWithTask): Promise<T> {
    const added = addNow(project, insertTab, tab)
    if (!tab) return added
    const forget = () => void tabsWithTask.delete(settled)
    const settled: Promise<void> = added.then(forget, forget)
    tabsWithTask.add(settled)
    return added
  }

  async function addNow<T>(project: RepositoryRow, insertTab: (place: WorktreePlace) => T, tab?: TabWithTask) {
    const place = await chooseWorktreePlace(connection, project, resolveWorkBase)
    const { targetPath, branch } = place
    const key = NOTE_KEY + targetPath
    const note: Note = { targetPath, branch, projectId: project.id, since: Date.now(), tab }
    underway.add(key)
    try {
      setAppState(connection, key, JSON.stringify(note))
      await mkdir(dirname(targetPath), { recursive: true, mode: 0o700 })
      await addWorktree(project.directory_path, place)
      return inTransaction(connection, () => {
        deleteAppState(connection, key)
        return insertTab(place)
      })
    } catch (error) {
      // The user is told, and has the task in the launcher still.
      if (tab) setAppState(connection, key, JSON.stringify({ ...note, tab: undefined }))
      throw error
    } finally {
      underway.delete(key)
    }
  }

  /** Returns the tabs that were to be made for a task, so that it is not lost. */
  async function removeLeftovers(project: RepositoryRow): Promise<NewTab[]> {
    const lost: NewTab[] = []
    if (!existsSync(project.directory_path)) return lost // Its disk may be mounted again next time.
    if (!tidiedProjects.has(project.id)) {
      tidiedProjects.add(project.id)
      await clearLeftoversOfEarlierRun(needs, project)
    }
    for (const { key, value } of listAppState(connection, NOTE_KEY)) {
      const note: Note = JSON.parse(value)
      if (note.projectId !== project.id || underway.has(key)) continue
      if (note.tab) {
        lost.push({ ...note.tab, repositoryWindowId: project.id })
        setAppState(connection, key, JSON.stringify({ ...note, tab: undefined }))
      }
      try {
        if (!(await removeLeftover(project.directory_path, note))) continue
      } catch (error) {
        if (mayGoOn(note)) continue
        logger.warn('git', 'worktree', `${note.targetPath} was left by a crash and could not be removed`, `${error}`)
      }
      deleteAppState(connection, key)
    }
    return lost
  }

  return {
    add,
    removeLeftovers,
    /** A page that was reloaded meanwhile has to find the new tab, or nobody would start its task. */
    whenTasksHaveTabs: async () => void (await Promise.all(tabsWithTask)),
  }
}

const mayGoOn = ({ since }: Note) => Date.now() - since < PATIENCE_MS

/** False while git may still be working on it. */
async function removeLeftover(repository: string, note: Note): Promise<boolean> {
  const { targetPath, branch } = note
  if (existsSync(targetPath)) {
    // git writes the index when all files are there, so without one nobody has worked here yet.
    if (existsSync(await gitPathOf(targetPath, 'index'))) await removeWorktree(repository, targetPath)
    else if (mayGoOn(note)) return false
    else await git(repository, ['worktree', 'remove', '--force', '--force', targetPath])
  }
  // git refuses this for a branch with commits of its own, or one that is still checked out.
  await git(repository, ['branch', '--delete', branch], { allow: [0, 1] })
  return true
}
