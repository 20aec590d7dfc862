import { randomUUID } from 'node:crypto'
import type { DatabaseConnection } from '../database/connection'

/** The hash of the legal documents that the user accepted last. */
export function readAcceptedLegalHash(connection: DatabaseConnection): string | undefined {
  const sql = 'SELECT legal_agreement_hash AS hash FROM settings LIMIT 1'
  return connection.queryOne<{ hash: string | null }>(sql)?.hash ?? undefined
}

/** Stores nothing and returns false when there are several rows of settings. */
export function storeAcceptedLegalHash(connection: DatabaseConnection, hash: string): boolean {
  const rows = connection.queryOne<{ count: number }>('SELECT COUNT(*) AS count FROM settings')?.count ?? 0
  if (rows > 1) return false
  if (rows === 1) connection.run('UPDATE settings SET legal_agreement_hash = ?', hash)
  else connection.run('INSERT INTO settings (id, legal_agreement_hash) VALUES (?, ?)', randomUUID(), hash)
  return true
}
