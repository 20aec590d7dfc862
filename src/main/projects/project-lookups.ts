import type { DatabaseConnection } from '@main/core/database/connection'
import type { TrackerParams } from '@shared/issues'
import { findProject } from './records/repository-record'
import { findTab } from './records/tab-record'
import { readReadyStatus, resolveTrackerDefaults } from './workflow/load-workflow'

/** For the subsystems below this one, which cannot import it. */
export function projectLookups(connection: DatabaseConnection) {
  return {
    findTab: (tabId: string) => findTab(connection, tabId),
    findProject: (projectId: string) => findProject(connection, projectId),
    readReadyStatus,
    readTracker: (projectDirectory: string): Promise<TrackerParams | undefined> =>
      resolveTrackerDefaults(projectDirectory),
  }
}
