import Database from 'better-sqlite3'

export type SqlValue = null | number | bigint | string | Uint8Array
export type Row = Record<string, SqlValue>

/** Bounds the cache, because some callers build their SQL, for example with one placeholder per list item. */
const MAX_CACHED_STATEMENTS = 300

/** The one connection to the application's database. It is created closed, so services can hold it before it opens. */
export class DatabaseConnection {
  #database: Database.Database | undefined
  /** Compiled statements by their SQL, least recently used first. */
  readonly #statements = new Map<string, Database.Statement>()

  /** Takes a file's path, or the content of a database to keep in memory. */
  open(source: string | Buffer): void {
    const database = new Database(source)
    try {
      database.pragma('journal_mode = WAL')
      database.pragma('foreign_keys = ON')
      // Every single write would wait for another program's unfinished transaction, and block all windows meanwhile.
      database.exec('BEGIN IMMEDIATE; ROLLBACK')
    } catch (error) {
      database.close()
      throw error
    }
    this.#statements.clear()
    this.#database = database
  }

  close(): void {
    this.#database?.close()
    this.#database = undefined
    this.#statements.clear()
  }

  isOpen(): boolean {
    return this.#database !== undefined
  }

  exec(sql: string): void {
    this.#open().exec(sql)
  }

  /** Callers name the row they select, for example `queryAll<{ id: string }>(…)`. */
  queryAll<R = Row>(sql: string, ...parameters: SqlValue[]): R[] {
    return this.prepare<R>(sql).all(...parameters)
  }

  queryOne<R = Row>(sql: string, ...parameters: SqlValue[]): R | undefined {
    const statement = this.prepare<R>(sql)
    // A write with RETURNING commits after its last row, and `get` would drop that error, for example a full disk.
    return statement.readonly ? statement.get(...parameters) : statement.all(...parameters)[0]
  }

  run(sql: string, ...parameters: SqlValue[]): { changes: number; lastInsertRowid: number | bigint } {
    return this.prepare(sql).run(...parameters)
  }

  /** For named parameters. The statement is cached and shared, so do not change its mode (`pluck`, `raw`, `bind`). */
  prepare<R = Row>(sql: string): Database.Statement<unknown[], R> {
    const statement = this.#statements.get(sql) ?? this.#open().prepare(sql)
    this.#statements.delete(sql)
    this.#statements.set(sql, statement)
    const [oldest] = this.#statements.keys()
    if (oldest && this.#statements.size > MAX_CACHED_STATEMENTS) this.#statements.delete(oldest)
    return statement as Database.Statement<unknown[], R>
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
