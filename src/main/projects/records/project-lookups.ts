import type { DatabaseConnection } from '@main/core/database/connection'
import { findProject } from './repository-record'
import { findTab } from './tab-record'

/** For the subsystems below this one, which cannot import it. */
export function projectLookups(connection: DatabaseConnection) {
  return {
    findTab: (tabId: string) => findTab(connection, tabId),
    findProject: (projectId: string) => findProject(connection, projectId),
  }
}
