/*
 * Carries one set of rows through the history of the schema and checks, at each listed version,
 * how the migration has changed them. Each entry of the list is data for one loop in the single
 * test: the database is brought to the version before, the entry's rows are stored, the one
 * migration is applied, and a query is compared with the expected rows. The entries share one
 * database, so later ones build on rows that earlier ones stored, and their order matters. After
 * the loop the test finishes the migrations and checks that the foreign keys are intact and
 * enforced.
 */
import { expect, it } from 'vitest'
import { migrateTo, openTestDatabase } from '../../../../test/builders/database'

/**
 * The role that migration 13 has to give to tabs that are not primary. In its entry t2 and t4 are
 * stored with is_primary 0 and come back with this id, while the primary tabs t1 and t3 keep null.
 */
const flex = '01965a00-0000-7000-8000-000000000004'
/**
 * Stored on t4 just before migration 18, so that its effect can be told from that of the other
 * role. From there t2 becomes a worktree tab with the shell type CLAUDE, but t4 gets TERMINAL, as
 * does t5, which has no role.
 */
const admin = '01965a00-0000-7000-8000-000000000005'

/** Rows stored just before a migration, and how they read just after it. */
const rewrites = [
  {
    version: 13,
    stored: `
      INSERT INTO repositories (id, name, directory_path) VALUES ('p1', 'one', '/one'), ('p2', 'two', '/two');
      INSERT INTO repository_window_tab (id, repository_window_id, name, is_primary)
      VALUES ('t1', 'p1', 'main', 1), ('t2', 'p1', 'work', 0), ('t3', 'p2', 'main', 1), ('t4', 'p2', 'Home', 0)`,
    read: 'SELECT id, repository_window_tab_role_id FROM repository_window_tab',
    gives: [
      ['t1', null],
      ['t2', flex],
      ['t3', null],
      ['t4', flex],
    ],
  },
  {
    version: 14,
    read: 'SELECT id, type, name FROM repository_window_tab',
    gives: [
      ['t1', 'DASHBOARD', 'Home'],
      ['t2', 'TERMINAL', 'work'],
      ['t3', 'DASHBOARD', 'main'], // Its window has a "Home" already.
      ['t4', 'TERMINAL', 'Home'],
    ],
  },
  {
    version: 18,
    stored: `
      UPDATE repository_window_tab SET repository_window_tab_role_id = '${admin}' WHERE id = 't4';
      INSERT INTO repository_window_tab (id, repository_window_id, name) VALUES ('t5', 'p1', 'no role')`,
    read: 'SELECT id, type, shell_type FROM repository_window_tab',
    gives: [
      ['t1', 'DASHBOARD', 'TERMINAL'],
      ['t2', 'WORKTREE', 'CLAUDE'],
      ['t3', 'DASHBOARD', 'TERMINAL'],
      ['t4', 'WORKTREE', 'TERMINAL'],
      ['t5', 'WORKTREE', 'TERMINAL'],
    ],
  },
  {
    version: 26,
    stored: "INSERT INTO settings (id) VALUES ('s1'), ('s2'), ('s3'), ('s4')",
    read: 'SELECT DISTINCT use_claude_sdk FROM settings',
    gives: [[1]],
  },
  { version: 28, read: 'SELECT continuous_work FROM repositories', gives: [[1], [1]] },
  {
    version: 40,
    stored: `
      UPDATE settings SET preferred_model = 'opus' WHERE id = 's1';
      UPDATE settings SET preferred_model = '{"provider":"x"}' WHERE id = 's2';
      UPDATE settings SET preferred_model = '' WHERE id = 's3';
      UPDATE repository_window_tab SET preferred_model = 'haiku' WHERE id = 't2'`,
    read: `
      SELECT preferred_model FROM settings
      UNION ALL SELECT preferred_model FROM repository_window_tab WHERE id IN ('t1', 't2')`,
    gives: [
      ['{"provider":"anthropic","model":"opus"}'],
      ['{"provider":"x"}'],
      [''],
      [null],
      [null],
      ['{"provider":"anthropic","model":"haiku"}'],
    ],
  },
  {
    version: 51,
    stored: "UPDATE settings SET color_scheme = 'light' WHERE id = 's2'",
    read: "SELECT color_scheme FROM settings WHERE id IN ('s1', 's2')",
    gives: [['auto'], ['light']],
  },
  {
    version: 64,
    stored: `
      INSERT INTO local_issue_states (id, repository_window_id, name) VALUES ('open', 'p1', 'OPEN');
      INSERT INTO local_issue_statuses (id, repository_window_id, name, state_id) VALUES ('todo', 'p1', 'To Do', 'open');
      INSERT INTO local_issues (id, number, repository_window_id, key, title, status_id)
      VALUES ('i3', 3, 'p1', 'ISSUE-3', 'Third', 'todo')`,
    read: 'SELECT rank FROM local_issues',
    gives: [[3072]],
  },
  {
    version: 68,
    stored: `
      UPDATE repositories SET vcs_username = 'ann', window_x = 7, activity_sidebar_visible = 1 WHERE id = 'p1';
      INSERT INTO repository_window_subtab (id, repository_window_tab_id, name) VALUES ('u1', 't1', 'a'), ('u2', 't2', 'a')`,
    read: `
      SELECT id, name, directory_path, vcs_username, window_x, continuous_work, activity_sidebar_visible,
        (SELECT count(*) FROM repository_window_tab WHERE repository_window_id = repositories.id),
        (SELECT count(*) FROM local_issues WHERE repository_window_id = repositories.id)
      FROM repositories`,
    gives: [
      ['p1', 'one', '/one', 'ann', 7, 1, 1, 3, 1],
      ['p2', 'two', '/two', null, null, 1, 0, 2, 0],
    ],
  },
  {
    version: 77,
    read: `
      SELECT id, (SELECT group_concat(id) FROM repository_window_subtab WHERE repository_window_tab_id = tab.id)
      FROM repository_window_tab AS tab
      UNION ALL SELECT 'all', group_concat(id) FROM repository_window_subtab`,
    gives: [
      ['t2', 'u2'],
      ['t4', null],
      ['t5', null],
      ['all', 'u2'],
    ],
  },
  {
    version: 91,
    stored: "UPDATE settings SET persistent_tab_naming_strategy = 'plain' WHERE id = 's2'",
    read: "SELECT persistent_tab_naming_strategy FROM settings WHERE id IN ('s1', 's2')",
    gives: [['standard'], ['plain']],
  },
  {
    version: 100,
    stored: "INSERT INTO claude_session (session_id, cwd) VALUES ('c1', '/one'), ('c2', '/two')",
    read: 'SELECT session_id, parent_session_id FROM claude_session',
    gives: [
      ['c1', 'c1'],
      ['c2', 'c2'],
    ],
  },
  {
    version: 104,
    stored: `
      UPDATE claude_session SET parent_session_id = 'c1', output_tokens = 9, last_ingested_at = 'then' WHERE session_id = 'c2';
      INSERT INTO claude_request VALUES (5, 'c2', 0, 'm', 'now', 'opus', 1, 2, 3, 4, 5, 6, 7, 0.5, 99.5, 8, 9, 10);
      INSERT INTO claude_request_line VALUES (6, 5, 0, 'now', '["text"]', 1);
      INSERT INTO ivra_issue (id, issue_key, title, uri, parent_issue_id) VALUES ('v', 'K-1', 'One', 'uri', 'v');
      INSERT INTO ivra_issue_claude_session (ivra_issue_id, session_id, repository_window_id) VALUES ('v', 'c2', 'p1')`,
    read: `
      SELECT parent_session_id, session.output_tokens AS tokens, last_ingested_at, session.model AS session_model,
        ivra_issue_id, line.id AS line_id, request.*
      FROM claude_session AS session
      JOIN ivra_issue_claude_session AS link USING (session_id)
      JOIN claude_request AS request USING (session_id)
      JOIN claude_request_line AS line ON line.claude_request_id = request.id`,
    gives: [['c1', 9, 'then', '', 'v', 6, 5, 'c2', 0, 'm', 'now', 'opus', 1, 2, 3, 4, 5, 6, 7, 0.5, 8, 9, 10]],
  },
  {
    version: 109,
    stored: "UPDATE settings SET editor_command = 'Cursor' WHERE id = 's1'",
    read: 'SELECT name, is_active FROM ide_configurations WHERE is_default = 1',
    gives: [['Cursor', 1]],
  },
  {
    version: 116,
    stored: "UPDATE settings SET use_claude_sdk = 0 WHERE id = 's2'",
    read: "SELECT anthropic_engine FROM settings WHERE id IN ('s1', 's2')",
    gives: [['sdk'], ['cli_terminal']],
  },
  {
    version: 126,
    stored: `
      UPDATE repositories SET container_shutdown_behavior = 2 WHERE id = 'p1';
      UPDATE repositories SET container_shutdown_behavior = 3 WHERE id = 'p2'`,
    read: 'SELECT container_shutdown_behavior FROM repositories',
    gives: [[1], [3]],
  },
  {
    version: 129,
    stored: `
      INSERT INTO opencode_session (session_id) VALUES ('o1');
      INSERT INTO opencode_request VALUES (1, 'o1', 1, 'a', '2026-03-10T10:00:00Z', 'kimi', '', 1, 2, 3, 4, 5, 15, 0.5),
        (2, 'o1', 2, 'b', '2026-03-10T11:00:00Z', 'kimi', '', 1, 2, 3, 4, 5, 15, NULL);
      UPDATE claude_request SET timestamp = ''`,
    read: 'SELECT * FROM claude_request_sum UNION ALL SELECT * FROM opencode_request_sum',
    gives: [
      ['c2', 'opus', '', 1, 1, 2, 3, 6, 5, 4],
      ['o1', 'kimi', '2026-03-10', 2, 2, 4, 6, 8, 10, 0.5],
    ],
  },
  {
    version: 139,
    read: 'SELECT * FROM claude_request_sum UNION ALL SELECT *, NULL FROM opencode_request_sum',
    gives: [
      ['c2', 'opus', 0, 1, 1, 2, 3, 6, 5, 4, 0],
      ['o1', 'kimi', Date.UTC(2026, 2, 10, 10) / 1000, 1, 1, 2, 3, 4, 5, 0.5, null],
      ['o1', 'kimi', Date.UTC(2026, 2, 10, 11) / 1000, 1, 1, 2, 3, 4, 5, 0, null],
    ],
  },
  {
    version: 145,
    stored: `
      UPDATE repository_window_tab SET worktree_path = '/w/2', base_branch = 'ada/ivra-20260102030405-0a1b2c' WHERE id = 't2';
      UPDATE repository_window_tab SET worktree_path = '/w/4', base_branch = 'ada/sprint-12' WHERE id = 't4'`,
    read: 'SELECT * FROM made_branch',
    gives: [['p1', 'ada/ivra-20260102030405-0a1b2c', '/w/2']],
  },
  {
    version: 146,
    stored: `
      INSERT INTO issue_pull_request VALUES
        ('p1', 'github', 1, 'fix-login', '', 1), ('p1', 'github', 2, 'fix-login', '', 1),
        ('p1', 'github', 3, 'develop', '', 1), ('p1', 'github', 4, 'develop', '', 2)`,
    read: "SELECT * FROM agent_branch WHERE name IN ('fix-login', 'develop')",
    gives: [['p1', 'fix-login']],
  },
  {
    version: 147,
    stored: "UPDATE settings SET bridge_http_token = 'known-to-agents'",
    read: 'SELECT DISTINCT bridge_http_token FROM settings',
    gives: [['']],
  },
  {
    version: 150,
    stored: `
      INSERT INTO claude_account VALUES
        ('c1', '{"written":[],"reported":[{"byModel":{"opus":{"outputTokens":1},"haiku":{"outputTokens":8}}}]}');
      INSERT INTO claude_request (session_id, "index", message_id, model, output_tokens, list_cost_usd) VALUES
        ('c1', 1, 'a', 'haiku', 8, 1), ('c2', 1, 'b', 'opus', 1, 1), ('c1', 0, 'other-requests/opus', 'opus', 1, 1)`,
    read: `SELECT message_id, list_cost_usd, last_ingested_at FROM claude_request JOIN claude_session USING (session_id)
           WHERE message_id <> 'm' ORDER BY 1`,
    gives: [
      ['a', 1, null],
      ['b', null, 'then'],
      ['other-requests/opus', 1, null],
    ],
  },
  {
    version: 151,
    stored: "UPDATE repository_window_tab SET pr_number = 1 WHERE id IN ('t2', 't4')",
    read: "SELECT id, pr_was_read FROM repository_window_tab WHERE id IN ('t2', 't4') ORDER BY id",
    gives: [
      ['t2', 0],
      ['t4', 1],
    ],
  },
  {
    version: 155,
    stored: `UPDATE repository_window_tab SET unfinished_messages = '["Wait"]' WHERE id = 't4'`,
    read: 'SELECT * FROM unfinished_messages',
    gives: [['t4', '["Wait"]']],
  },
]

// The entries have to stand in rising order of version, because runMigrations only goes forward.
// An entry may lean on what came before: the one for version 14 stores nothing and reads the four
// tabs that the entry for 13 inserted.
it('carries stored rows through every version that rewrites them', async () => {
  // Starts at the first version and not at the newest, because rows can only be carried through
  // migrations that have still to run.
  const connection = await openTestDatabase(1)
  // Entries without stored, such as those for 14, 28, 77 and 139, check what a migration makes of
  // the rows that are already there.
  for (const { version, stored, read, gives } of rewrites) {
    // The stored SQL is written for the schema just before the migration and may use columns that
    // are gone later, such as is_primary in the entry for 13. For neighbours like 13 and 14
    // nothing is left to apply here.
    await migrateTo(connection, version - 1)
    if (stored) connection.exec(stored)
    // Just this one version lies between storing and reading, so a wrong result points to its
    // migration. The versions 68 and 104, which rebuild tables that others refer to, are among the
    // entries, with rows in the referring tables. After 68, for example, p1 must still have its
    // three tabs and its one issue.
    await migrateTo(connection, version)
    // Turns each row object into an array of its values, in the order of the selected columns, so
    // the expected arrays must follow the SELECT. Two columns of the same name would fall together
    // into one property, which is why the entry for 104 renames output_tokens, model and id where
    // request.* brings them too. The order of the rows counts as well. All entries share this
    // assertion, so the message names the version that failed.
    expect(connection.queryAll(read).map(Object.values), `version ${version}`).toEqual(gives)
  }
  // Applies what comes after the last entry, so that the checks below see the finished schema with
  // all the carried rows in it.
  await migrateTo(connection)

  // SQLite returns one row here for each reference that leads nowhere, even if it arose while the
  // keys were off. This is stricter than the check in applyWithoutKeys, which only compares the
  // count before and after a rebuild.
  expect(connection.queryAll('PRAGMA foreign_key_check')).toEqual([])
  // The keys hold again: deleting a project takes its tabs along.
  connection.exec("DELETE FROM repositories WHERE id = 'p1'")
  // The tabs t1 and t3 went with migration 77, so t2, t4 and t5 were left. Of these t2 and t5
  // belong to p1 and go by ON DELETE CASCADE, and t4 belongs to p2 and stays. If a rebuild had
  // left the keys switched off, all three would still be here.
  expect(connection.queryAll('SELECT id FROM repository_window_tab')).toEqual([{ id: 't4' }])
})
