import { setImmediate } from 'node:timers/promises'
import { type DatabaseConnection, inTransaction } from '@main/core/database/connection'

const ROWS_PER_STEP = 250

/**
 * Writes rows in short transactions and yields to the event loop between them. When a row fails, the rows before it
 * are committed and the error is thrown.
 */
export async function storeInSteps<Row>(
  connection: DatabaseConnection,
  rows: readonly Row[],
  store: (row: Row) => void,
): Promise<void> {
  for (let start = 0; start < rows.length; start += ROWS_PER_STEP) {
    if (start > 0) await setImmediate()
    const failure = inTransaction(connection, () => {
      try {
        for (const row of rows.slice(start, start + ROWS_PER_STEP)) store(row)
        return undefined
      } catch (error) {
        return { error }
      }
    })
    if (failure) throw failure.error
  }
}
