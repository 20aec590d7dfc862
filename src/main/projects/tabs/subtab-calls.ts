import { create } from '@bufbuild/protobuf'
import { registerService, type ServiceRegistry } from '@main/core/calls/service-registry'
import { type DatabaseConnection, inTransaction } from '@main/core/database/connection'
import { uuidv7 } from '@main/core/uuid'
import {
  CreateSubtabResponseSchema,
  DeleteSubtabResponseSchema,
  ListSubtabsResponseSchema,
  RenameSubtabResponseSchema,
  ReorderSubtabsResponseSchema,
  RepositoryWindowService,
  type RepositoryWindowSubtab,
} from '@shared/schema/havrindel/v1/repository_window_pb'
import { nextTerminalName, shortName } from '@shared/tab-names'
import { findSubtab, loadSubtabs, resolveTabCwd, type SubtabRow, subtabRowToMessage } from '../records/tab-record'
import { freeTerminalName } from './names'
import { closeGaps, nextPlace, placeInOrder } from './order'
import type { TabNeeds } from './tab-processes'

/** The calls about the terminals under a tab. */
export function registerSubtabCalls(registry: ServiceRegistry, { connection, processes }: TabNeeds): void {
  const find = (id: string) => findSubtab(connection, id)
  const messageOf = (row: SubtabRow | undefined) =>
    row && subtabRowToMessage(row, resolveTabCwd(connection, row.repository_window_tab_id))

  registerService(registry, RepositoryWindowService, {
    async listSubtabs({ repositoryWindowTabId }) {
      return create(ListSubtabsResponseSchema, { subtabs: listSubtabs(connection, repositoryWindowTabId) })
    },

    async createSubtab({ repositoryWindowTabId: tabId, name, isRunConfig }) {
      if (!connection.queryOne('SELECT 1 FROM repository_window_tab WHERE id = ?', tabId)) {
        throw new Error('Parent tab not found')
      }
      const id = uuidv7()
      const names = loadSubtabs(connection, tabId).map((row) => row.name)
      connection.run(
        `INSERT INTO repository_window_subtab (id, repository_window_tab_id, name, type, sort_order, is_run_config)
         VALUES (?, ?, ?, 'TERMINAL', ?, ?)`,
        id,
        tabId,
        name?.trim() ? freeTerminalName(shortName(name), names) : nextTerminalName(names),
        nextPlace(connection, 'repository_window_subtab', tabId),
        Number(isRunConfig),
      )
      return create(CreateSubtabResponseSchema, { subtab: messageOf(find(id)) })
    },

    async renameSubtab({ subtabId, name: wanted }) {
      const name = shortName(wanted)
      if (!name) throw new Error('Sub-tab name cannot be empty')
      if (!/[a-z0-9]/i.test(name)) throw new Error('Name must contain at least one letter or number')
      const subtab = find(subtabId)
      if (!subtab) throw new Error('Sub-tab not found')
      const siblings = loadSubtabs(connection, subtab.repository_window_tab_id).filter(({ id }) => id !== subtabId)
      if (siblings.some((sibling) => sibling.name === name)) throw new Error(`"${name}" is already in use`)
      connection.run('UPDATE repository_window_subtab SET name = ? WHERE id = ?', name, subtabId)
      return create(RenameSubtabResponseSchema, { subtab: messageOf({ ...subtab, name }) })
    },

    async reorderSubtabs({ repositoryWindowTabId, subtabIds }) {
      placeInOrder(connection, 'repository_window_subtab', subtabIds, repositoryWindowTabId)
      return create(ReorderSubtabsResponseSchema)
    },

    async deleteSubtab({ subtabId }) {
      const subtab = find(subtabId)
      if (!subtab) throw new Error('Sub-tab not found')
      if (processes.has(subtabId)) void processes.end(subtabId)
      inTransaction(connection, () => {
        connection.run('DELETE FROM repository_window_subtab WHERE id = ?', subtabId)
        closeGaps(connection, 'repository_window_subtab', subtab.repository_window_tab_id)
      })
      return create(DeleteSubtabResponseSchema)
    },
  })
}

export function listSubtabs(connection: DatabaseConnection, tabId: string): RepositoryWindowSubtab[] {
  const directory = resolveTabCwd(connection, tabId)
  return loadSubtabs(connection, tabId).map((row) => subtabRowToMessage(row, directory))
}
