import type { DamagedDatabaseError } from '@main/core/database/database-file'
import type { DesktopShell } from '@main/desktop/shell'
import { errorMessageOf } from '@shared/error-message'

const DETAIL = `Ivra can save everything that is still readable in a new one. The damaged file is kept beside it.

What your agents have written stays in their worktrees and branches, also if an agent is missing afterwards. If you have a backup of the database, restore that instead.`

/** Asks the user whether to repair the database, and does it; false when the user declines. */
export async function offerRepair(
  shell: Pick<DesktopShell, 'ready' | 'showMessage'>,
  problem: DamagedDatabaseError,
  repair: () => Promise<unknown>,
): Promise<boolean> {
  await shell.ready
  const message = "Ivra's database is damaged"
  const chosen = await shell.showMessage({ title: 'Ivra', message, detail: DETAIL, buttons: ['Repair', 'Not Now'] })
  if (chosen !== 0) return false
  try {
    await repair()
    return true
  } catch (cause) {
    throw new Error(`${problem.message} It could not be repaired: ${errorMessageOf(cause)}`, { cause })
  }
}
