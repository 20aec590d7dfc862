import type { DatabaseConnection } from '@main/core/database/connection'
import type { WindowEndpoint } from '@main/core/window-bridge/window-endpoint'
import { deleteAppState, findAppState, setAppState } from '../records/app-state'

// A draft's two parts have entries of their own: typing must not rewrite megabytes of pictures.
const textKey = (id: string) => `draft-text:${id}`
const attachmentsKey = (id: string) => `draft-attachments:${id}`

const OWNERS = 'SELECT id FROM repository_window_tab UNION ALL SELECT id FROM repositories'

/** Stores what the user has typed for an agent and not sent yet. */
export function registerDrafts(endpoint: WindowEndpoint, connection: DatabaseConnection): void {
  const store = (key: string, value: string) =>
    value ? setAppState(connection, key, value) : deleteAppState(connection, key)

  endpoint.handle('drafts.read', (_window, id) => ({
    text: findAppState(connection, textKey(id)) ?? '',
    attachments: JSON.parse(findAppState(connection, attachmentsKey(id)) ?? '[]'),
  }))
  endpoint.on('drafts.store', (_window, id, { text, attachments }) => {
    // A page may send the draft of a tab that was just closed. The help window's chat is in no tab.
    if (!connection.queryOne(`SELECT 1 FROM (${OWNERS}) WHERE id = ?`, id)) return
    if (text !== undefined) store(textKey(id), text)
    if (attachments) store(attachmentsKey(id), attachments.length > 0 ? JSON.stringify(attachments) : '')
  })
}

/** To be called after tabs or projects were deleted. */
export function deleteOrphanedDrafts(connection: DatabaseConnection): void {
  connection.run(
    `DELETE FROM app_state WHERE key LIKE 'draft-%:%' AND substr(key, instr(key, ':') + 1) NOT IN (${OWNERS})`,
  )
}
