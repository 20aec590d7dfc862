import Database from 'better-sqlite3'

export type SqlValue = null | number | bigint | string | Uint8Array
export type Row = Record<string, SqlValue>

/** The one connection to the application's database. It is created closed, so services can hold it before it opens. */
export class DatabaseConnection {
  #database: Database.Database | undefined

  open(path: string): void {
    const database = new Database(path)
    try {
      database.pragma('journal_mode = WAL')
      database.pragma('foreign_keys = ON')
    } catch (error) {
      database.close()
      throw error
    }
    this.#database = database
  }

  close(): void {
    this.#database?.close()
    this.#database = undefined
  }

  isOpen(): boolean {
    return this.#database !== undefined
  }

  exec(sql: string): void {
    this.#open().exec(sql)
  }

  /** Callers name the row they select, for example `queryAll<{ id: string }>(…)`. */
  queryAll<R = Row>(sql: string, ...parameters: SqlValue[]): R[] {
    return this.#open()
      .prepare(sql)
      .all(...parameters) as R[]
  }

  queryOne<R = Row>(sql: string, ...parameters: SqlValue[]): R | undefined {
    const statement = this.#open().prepare(sql)
    // A write with RETURNING commits after its last row, and `get` would drop that error, for example a full disk.
    return (statement.readonly ? statement.get(...parameters) : statement.all(...parameters)[0]) as R | undefined
  }

  run(sql: string, ...parameters: SqlValue[]): { changes: number; lastInsertRowid: number | bigint } {
    return this.#open()
      .prepare(sql)
      .run(...parameters)
  }

  /** For a statement that runs many times, or that has named parameters. */
  prepare<R = Row>(sql: string): Database.Statement<unknown[], R> {
    return this.#open().prepare<unknown[], R>(sql)
  }

  #open(): Database.Database {
    if (!this.#database) throw new Error('Database not initialized. Call open() first.')
    return this.#database
  }
}

/** Runs `work`, which must not wait for anything, completely or not at all. */
export function inTransaction<T>(connection: DatabaseConnection, work: () => T): T {
  connection.exec('BEGIN')
  try {
    const result = work()
    connection.exec('COMMIT')
    return result
  } catch (error) {
    try {
      connection.exec('ROLLBACK')
    } catch {
      // After a full disk or a failed write SQLite has already rolled back; the first error is the one to show.
    }
    throw error
  }
}
