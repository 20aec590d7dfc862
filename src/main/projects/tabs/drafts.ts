import type { DatabaseConnection } from '@main/core/database/connection'
import type { WindowEndpoint } from '@main/core/window-bridge/window-endpoint'
import { FORMER_DRAFT_PREFIX } from '@shared/chat-attachments'
import { deleteAppState, findAppState, setAppState } from '../records/app-state'

const OWNERS = `SELECT id FROM repositories UNION ALL SELECT id FROM repository_window_tab
  UNION ALL SELECT '${FORMER_DRAFT_PREFIX}' || id FROM repository_window_tab`

/** Each part has an entry of its own: typing must not rewrite megabytes of pictures. */
const keyOf = (part: string, id: string) => `draft-${part}:${id}`

/** Stores what the user has typed for an agent and not sent yet. */
export function registerDrafts(endpoint: WindowEndpoint, connection: DatabaseConnection): void {
  endpoint.handle('drafts.read', (_window, id) => {
    const read = (part: string) => JSON.parse(findAppState(connection, keyOf(part, id)) ?? 'null')
    const draft = { text: read('text') ?? '', attachments: read('attachments') ?? [], answers: read('answers') ?? {} }
    // The next task begins in the mode that was last chosen in any project.
    const isBegun = draft.text || draft.attachments.length > 0
    return { ...draft, mode: isBegun ? read('mode') : undefined }
  })
  endpoint.on('drafts.store', (_window, id, change) => {
    // A page may send the draft of a tab that was just closed. The help window's chat is in no tab.
    if (!connection.queryOne(`SELECT 1 FROM (${OWNERS}) WHERE id = ?`, id)) return
    for (const [part, value] of Object.entries(change)) {
      if (Object.keys(value).length > 0) setAppState(connection, keyOf(part, id), JSON.stringify(value))
      else deleteAppState(connection, keyOf(part, id))
    }
  })
}

/** To be called after tabs or projects were deleted. */
export function deleteOrphanedDrafts(connection: DatabaseConnection): void {
  connection.run(
    `DELETE FROM app_state WHERE key LIKE 'draft-%:%' AND substr(key, instr(key, ':') + 1) NOT IN (${OWNERS})`,
  )
}
