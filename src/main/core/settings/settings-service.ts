import { randomUUID } from 'node:crypto'
import { create } from '@bufbuild/protobuf'
import {
  GetSettingsResponseSchema,
  type Settings,
  SettingsService,
  UpdateSettingsResponseSchema,
} from '@shared/schema/havrindel/v1/settings_pb'
import { registerService, type ServiceRegistry } from '../calls/service-registry'
import type { DatabaseConnection, Row } from '../database/connection'
import { uuidv7 } from '../uuid'
import { settingsChanges, settingsRowToMessage } from './settings-row'
import { checkWorktreeDirectory } from './worktree-directory'

interface SettingsOptions {
  connection: DatabaseConnection
  platform: NodeJS.Platform
  /** Called after every update, even one that changed nothing. */
  onUpdate(settings: Settings): void
}

export function registerSettingsService(
  registry: ServiceRegistry,
  { connection, platform, onUpdate }: SettingsOptions,
): void {
  registerService(registry, SettingsService, {
    async getSettings() {
      const settings = settingsRowToMessage(ensureSettingsRow(connection, platform))
      return create(GetSettingsResponseSchema, { settings })
    },

    async updateSettings(request) {
      if (request.worktreeDirectory) checkWorktreeDirectory(request.worktreeDirectory)
      const id = String(ensureSettingsRow(connection, platform).id)
      const changes = settingsChanges(request)
      if (changes.size > 0) {
        const assignments = [...changes.keys()].map((column) => `${column} = ?`).join(', ')
        connection.run(
          `UPDATE settings SET ${assignments}, updated_at = datetime('now') WHERE id = ?`,
          ...changes.values(),
          id,
        )
      }
      const settings = settingsRowToMessage(readRow(connection, id))
      onUpdate(settings)
      return create(UpdateSettingsResponseSchema, { settings })
    },
  })
}

/** The current settings, for the main process. The database must be open. */
export function readSettings(connection: DatabaseConnection): Settings {
  return settingsRowToMessage(ensureSettingsRow(connection, process.platform))
}

/** The shortcuts for the next and the previous tab until the user chooses others. */
function defaultTabBindings(platform: NodeJS.Platform): { next: string[]; previous: string[] } {
  return platform === 'darwin'
    ? { next: ['Ctrl+Tab', 'CmdOrCtrl+Shift+]'], previous: ['Shift+Ctrl+Tab', 'CmdOrCtrl+Shift+['] }
    : { next: ['Ctrl+Tab'], previous: ['Ctrl+Shift+Tab'] }
}

/** Reads the one row, after creating it or filling in its token where that is still missing. */
function ensureSettingsRow(connection: DatabaseConnection, platform: NodeJS.Platform): Row {
  const row = connection.queryOne('SELECT * FROM settings LIMIT 1')
  if (row?.bridge_http_token) return row

  if (row) {
    connection.run('UPDATE settings SET bridge_http_token = ? WHERE id = ?', randomUUID(), row.id ?? null)
    return readRow(connection, String(row.id))
  }

  const id = uuidv7()
  const { next, previous } = defaultTabBindings(platform)
  connection.run(
    `INSERT INTO settings (
      id, next_tab_bindings, prev_tab_bindings, anthropic_engine, auto_discard_worktree_changes, color_scheme,
      persistent_tab_naming_strategy, bridge_http_token
    ) VALUES (?, ?, ?, 'sdk', 1, 'auto', 'standard', ?)`,
    id,
    JSON.stringify(next),
    JSON.stringify(previous),
    randomUUID(),
  )
  return readRow(connection, id)
}

function readRow(connection: DatabaseConnection, id: string): Row {
  const row = connection.queryOne('SELECT * FROM settings WHERE id = ?', id)
  if (!row) throw new Error('The settings are gone from the database.')
  return row
}
