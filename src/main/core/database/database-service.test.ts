/*
 * Runs the database service on real files in temporary folders. `start` plays one start of the
 * program with a new registry and connection; `initialize` then opens the file, and
 * `runMigrations` brings its schema up to date, in that order. A second `start` on the same folder
 * is the next start, and sees only what the first left on disk. The tests follow a database from
 * its creation through failing migrations to files that must be refused untouched, and to the
 * repair of a damaged one.
 */
import { chmodSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { create } from '@bufbuild/protobuf'
import {
  DatabaseService,
  InitializeRequestSchema,
  RunMigrationsRequestSchema,
} from '@shared/schema/havrindel/v1/database_pb'
import { describe, expect, it, onTestFinished } from 'vitest'
import { temporaryFolder } from '../../../../test/builders/temporary-folder'
import { callsOf, ServiceRegistry } from '../calls/service-registry'
import type { DatabaseConnection } from './connection'
import { DamagedDatabaseError } from './database-file'
import { registerDatabaseService } from './database-service'
import { migrationFiles } from './migration-files'

const file = (folder: string) => join(folder, 'havrindel.db')

/** Opens the database as one start of the program does. */
function start(folder: string, migrations = migrationFiles) {
  const registry = new ServiceRegistry()
  const handle = registerDatabaseService(registry, { dbPath: file(folder), migrations })
  const calls = callsOf(registry, DatabaseService)
  // Nothing is opened yet, so a test can look at the closed connection or change files between the
  // steps.
  return {
    ...handle,
    initialize: () => calls.initialize(create(InitializeRequestSchema)),
    runMigrations: () => calls.runMigrations(create(RunMigrationsRequestSchema)),
  }
}

it('creates the database, and changes nothing at the next start', async () => {
  const files = Object.keys(migrationFiles).sort()
  // Six padded digits sort as text in the order of their numbers, so the last file holds the
  // newest version: `000068_rebuild.sql` would give 68.
  const currentVersion = Number(/\d{6}/.exec(files.at(-1) ?? ''))
  const folder = temporaryFolder()
  const first = start(folder)
  // Asking for the version is allowed before the file is open and gives 0, while a query throws.
  expect(first.getSchemaVersion()).toBe(0)
  expect(() => first.connection.queryAll('SELECT 1')).toThrow('Database not initialized. Call open() first.')

  await first.initialize()
  // `mode` also holds the type of the file; the mask leaves the permission bits.
  expect(statSync(file(folder)).mode & 0o777).toBe(0o600)
  expect(await first.runMigrations()).toMatchObject({ appliedCount: files.length, currentVersion })
  first.connection.close()

  const second = start(folder)
  await second.initialize()
  expect(await second.runMigrations()).toMatchObject({ appliedCount: 0, currentVersion })
  expect(second.getSchemaVersion()).toBe(currentVersion)
  second.connection.close()
})

it('applies a migration that was left out, and leaves nothing of one that fails', async () => {
  const folder = temporaryFolder()
  // The digits in the file name make the version, and the folder before it is not recorded.
  // `notes.sql` has no digits and must be passed over: its text is not SQL and would fail.
  const files: Record<string, string> = {
    'any/000001_one.sql': 'CREATE TABLE one (id TEXT)',
    'any/000003_three.sql': 'CREATE TABLE three (id TEXT)',
    'any/notes.sql': 'No migration.',
  }
  const before = start(folder, files)
  await before.initialize()
  await before.runMigrations()
  before.connection.close()

  // Lies below the recorded version 3, so looking only for versions above the newest would miss
  // it.
  files['any/000002_two.sql'] = 'CREATE TABLE two (id TEXT)'
  // The first two statements succeed and the third fails, because table `five` comes only with the
  // next migration. So there is work to undo, both a new table and a row in an old one.
  files['any/000004_four.sql'] =
    "CREATE TABLE four (id TEXT); INSERT INTO one VALUES ('x'); INSERT INTO five VALUES (1)"
  files['any/000005_five.sql'] = 'CREATE TABLE five (id TEXT)'
  const { connection, initialize, runMigrations } = start(folder, files)
  await initialize()
  await expect(runMigrations()).rejects.toThrow('Migration 000004_four.sql failed: no such table: five')

  // Version 2 stays although 4 failed, so each migration is committed by itself. Version 5 is not
  // tried after the failure.
  expect(connection.queryAll('SELECT version, filename FROM schema_migrations')).toEqual([
    { version: 1, filename: '000001_one.sql' },
    { version: 2, filename: '000002_two.sql' },
    { version: 3, filename: '000003_three.sql' },
  ])
  expect(connection.queryAll("SELECT name FROM sqlite_master WHERE name = 'four'")).toEqual([])
  expect(connection.queryAll('SELECT * FROM one')).toEqual([])
  connection.close()
})

it('undoes a rebuild that would leave rows without what they refer to', async () => {
  // The rebuild does not copy the rows of `parent`, so the child 'a' would refer to nothing.
  const { connection, initialize, runMigrations } = start(temporaryFolder(), {
    '000001_tables.sql': `
      CREATE TABLE parent (id TEXT PRIMARY KEY);
      CREATE TABLE child (id TEXT REFERENCES parent(id));
      INSERT INTO parent VALUES ('a');
      INSERT INTO child VALUES ('a')`,
    '000068_rebuild.sql': `
      CREATE TABLE parent_new (id TEXT PRIMARY KEY);
      DROP TABLE parent;
      ALTER TABLE parent_new RENAME TO parent`,
  })
  await initialize()
  await expect(runMigrations()).rejects.toThrow('Migration 000068_rebuild.sql failed')

  expect(connection.queryAll('SELECT * FROM parent')).toEqual([{ id: 'a' }])
  // The connection must enforce foreign keys after the failure too, or later writes could add rows
  // without a parent unnoticed.
  expect(connection.queryOne('PRAGMA foreign_keys')).toEqual({ foreign_keys: 1 })
  connection.close()
})

describe('a file that this version cannot use', () => {
  // Latin1 maps each byte to one character and back, so binary files can be compared and copied as
  // text without loss.
  const contents = (folder: string) =>
    Object.fromEntries(readdirSync(folder).map((name) => [name, readFileSync(join(folder, name), 'latin1')]))
  /** The index of the log is shared memory, and every reader writes there. */
  const lasting = (folder: string) => ({ ...contents(folder), 'havrindel.db-shm': undefined })

  // The connection is returned open, and closing it is up to the caller.
  async function createDatabase(folder: string, migrations = migrationFiles) {
    const { connection, initialize, runMigrations } = start(folder, migrations)
    await initialize()
    await runMigrations()
    return connection
  }

  // Closes the connection before it touches the file: the last one to close writes the log into
  // the database, and that could cover the damage again.
  function damage(folder: string, connection: DatabaseConnection, table: string) {
    const sql = 'SELECT rootpage FROM sqlite_master WHERE name = ?'
    const { rootpage = 0 } = connection.queryOne<{ rootpage: number }>(sql, table) ?? {}
    connection.close()
    damagePage(folder, rootpage)
  }

  function damagePage(folder: string, page: number) {
    const bytes = readFileSync(file(folder))
    // SQLite counts pages from 1, so page 3 covers the bytes from 8192 up to, but not including,
    // 12288.
    bytes.fill(0xff, (page - 1) * 4096, page * 4096)
    writeFileSync(file(folder), bytes)
  }

  it.each([
    {
      fault: 'written by a newer version',
      reason: 'written by a newer version of Ivra',
      async prepare(folder: string) {
        const connection = await createDatabase(folder)
        connection.exec("INSERT INTO schema_migrations (version, filename) VALUES (999, '000999_later.sql')")
        // The journal mode is kept in the header of the file, so a start that got as far as
        // switching to WAL would change the bytes and be noticed.
        connection.exec('PRAGMA journal_mode = DELETE')
        connection.close()
      },
    },
    {
      fault: 'written by a newer version that was killed',
      reason: 'written by a newer version of Ivra',
      async prepare(folder: string) {
        const origin = temporaryFolder()
        const connection = await createDatabase(origin)
        connection.exec("INSERT INTO schema_migrations (version, filename) VALUES (999, '000999_later.sql')")
        // Copied while the connection is open, so the log comes along as after a killed run.
        // Closing first would write it into the database and remove it.
        for (const [name, text] of Object.entries(contents(origin))) writeFileSync(join(folder, name), text, 'latin1')
        connection.close()
      },
    },
    {
      fault: 'no database',
      reason: /is damaged \(file is not a database\)/,
      prepare: (folder: string) => writeFileSync(file(folder), 'Some other text. '.repeat(1000)),
    },
    {
      fault: 'cut short',
      reason: /is damaged \(database disk image is malformed\)/,
      async prepare(folder: string) {
        const connection = await createDatabase(folder)
        connection.close()
        // Ends within the fifth page, which would reach to byte 20,480, while the header still
        // counts all pages.
        writeFileSync(file(folder), readFileSync(file(folder)).subarray(0, 20_000))
      },
    },
    {
      fault: 'in use by another program',
      reason: /Another program is writing .* Close that program/,
      async prepare(folder: string) {
        const other = await createDatabase(folder)
        // Holds the write lock until the test has finished, so the start cannot begin a write
        // transaction of its own.
        other.exec('BEGIN IMMEDIATE')
        onTestFinished(() => other.close())
      },
    },
    {
      fault: 'damaged in a table that the pending migrations do not read',
      reason: /is damaged \(Tree /,
      async prepare(folder: string) {
        // Without the newest migration one is pending at the next start, and that makes it check
        // the whole database before anything is rewritten.
        const older = Object.entries(migrationFiles).sort().slice(0, -1)
        damage(folder, await createDatabase(folder, Object.fromEntries(older)), 'repository_window_tab_role')
      },
    },
    {
      fault: 'damaged in the list of projects',
      reason: /is damaged \(Tree /,
      // No migration is pending here, so it is the check of the main tables that has to find the
      // damage.
      prepare: async (folder: string) => damage(folder, await createDatabase(folder), 'repositories'),
    },
  ])('stays as it was when it is $fault', async ({ reason, prepare }) => {
    const folder = temporaryFolder()
    await prepare(folder)
    const names = readdirSync(folder)
    const before = lasting(folder)

    const { connection, initialize } = start(folder)
    await expect(initialize()).rejects.toThrow(reason)
    expect(connection.isOpen()).toBe(false)
    // The comparison of contents leaves out the index of the log, so this one shows that no file,
    // the index included, has come or gone.
    expect(readdirSync(folder)).toEqual(names)
    expect(lasting(folder)).toEqual(before)
  })

  it('can be repaired when it is damaged and cut short: what is readable is saved, and the damaged file is kept', async () => {
    const folder = temporaryFolder()
    const created = await createDatabase(folder)
    // At most 8 values of 500 characters fit in a page of 4096 bytes, so the 300 rows spread over
    // dozens of pages and losing one costs few of them.
    created.exec(`
      INSERT INTO repositories (id, name, directory_path) VALUES ('shop', 'Shop', '/shop');
      INSERT INTO claude_session (session_id, cwd) VALUES ('s', '/shop');
      INSERT INTO claude_request (session_id, "index", message_id, input_tokens) VALUES ('s', 0, 'm', 7);
      WITH RECURSIVE numbers (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < 300)
      INSERT INTO app_state (key, value) SELECT n, printf('%.*c', 500, 'x') FROM numbers`)
    const sql = "SELECT pageno FROM dbstat WHERE name = 'app_state' AND pagetype = 'leaf' LIMIT 1 OFFSET 9"
    // Takes the tenth leaf page listed. It must be looked up now, because `damage` closes the
    // connection.
    const page = created.queryOne<{ pageno: number }>(sql)?.pageno ?? 0
    damage(folder, created, 'repository_window_tab')
    damagePage(folder, page)
    // Cuts off the last page as well, so the file is shorter than its header says.
    const before = readFileSync(file(folder)).subarray(0, -4096)
    writeFileSync(file(folder), before)

    const { connection, initialize, repairDatabase } = start(folder)
    await expect(initialize()).rejects.toThrow(DamagedDatabaseError)
    // The repair returns the path of the damaged file it kept. Only the old length is compared, so
    // that file may have grown at its end.
    expect(readFileSync(await repairDatabase()).subarray(0, before.length)).toEqual(before)
    await initialize()
    onTestFinished(() => connection.close())
    // The repaired database is held to the same narrow permissions as a newly created one.
    expect(statSync(file(folder)).mode & 0o777).toBe(0o600)
    expect(readdirSync(folder).filter((name) => name.includes('repaired'))).toEqual([])
    expect(connection.queryAll('SELECT name FROM repositories')).toEqual([{ name: 'Shop' }])
    expect(connection.queryAll('SELECT input_tokens FROM claude_request_sum')).toEqual([{ input_tokens: 7 }])
    const rows = connection.queryAll('SELECT key FROM app_state').length
    // Fewer than 300 rows show that the damage did hit the table, more than 270 that the rescue
    // went on past the unreadable page.
    expect([rows > 270, rows < 300]).toEqual([true, true])
    // Its root page was overwritten, so no row can be reached, but the table itself must exist
    // again.
    expect(connection.queryAll('SELECT * FROM repository_window_tab')).toEqual([])
    expect(connection.queryAll('SELECT * FROM repository_window_tab_role')).not.toEqual([])
    expect(connection.queryAll('PRAGMA integrity_check')).toEqual([{ integrity_check: 'ok' }])
  })

  it.skipIf(process.platform === 'win32')('stays as it was when it is write-protected', async () => {
    const folder = temporaryFolder()
    const created = await createDatabase(folder)
    created.close()
    chmodSync(file(folder), 0o444)
    // Everyone may write in the folder, so after the change of user it is the protection of the
    // file alone that stops the start.
    chmodSync(folder, 0o777)

    // The permissions do not hold for root.
    const isRoot = process.getuid?.() === 0
    if (isRoot) process.seteuid?.(65534)
    try {
      await expect(start(folder).initialize()).rejects.toThrow(/cannot be written .*Check the permissions/)
      // A refused start must not leave SQLite's log or its index beside the database.
      expect(readdirSync(folder)).toEqual(['havrindel.db'])
    } finally {
      // The user belongs to the whole process, so it is set back even when the expectation fails.
      if (isRoot) process.seteuid?.(0)
    }
  })
})
