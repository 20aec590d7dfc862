import { expect, it } from 'vitest'
import { openTestDatabase } from '../../../../test/builders/database'
import type { DatabaseConnection } from './connection'

/** Every table with its columns in their stored order, then its keys and indexes. */
const expected = {
  schema_migrations: `
    version INTEGER PRIMARY KEY; filename TEXT NOT NULL; applied_at TEXT NOT NULL DEFAULT (datetime('now'))`,
  app_state: `
    key TEXT PRIMARY KEY; value TEXT NOT NULL`,
  settings: `
    id TEXT PRIMARY KEY; next_tab_bindings TEXT NOT NULL DEFAULT '[]'; prev_tab_bindings TEXT NOT NULL DEFAULT '[]';
    created_at TEXT NOT NULL DEFAULT (datetime('now')); updated_at TEXT NOT NULL DEFAULT (datetime('now'));
    terminal_font_family TEXT NOT NULL DEFAULT 'System Default'; terminal_font_size INTEGER NOT NULL DEFAULT 13;
    terminal_foreground_color TEXT NOT NULL DEFAULT '#C1C2C5'; log_max_file_size_mb INTEGER NOT NULL DEFAULT 10;
    log_max_files INTEGER NOT NULL DEFAULT 5; preferred_model TEXT; editor_command TEXT NOT NULL DEFAULT '';
    auto_discard_worktree_changes INTEGER NOT NULL DEFAULT 0; slack_channel TEXT; slack_human_name TEXT;
    color_scheme TEXT DEFAULT 'dark'; worker_model TEXT DEFAULT ''; reviewer_model TEXT DEFAULT '';
    persistent_tab_naming_strategy TEXT NOT NULL DEFAULT 'nerdy'; legal_agreement_hash TEXT;
    terminal_foreground_color_light TEXT NOT NULL DEFAULT '#1a1b1e';
    stream_reasoning_inline INTEGER NOT NULL DEFAULT 0; show_edits INTEGER NOT NULL DEFAULT 1;
    desktop_notifications INTEGER NOT NULL DEFAULT 1; agent_attribution INTEGER NOT NULL DEFAULT 1;
    tasks_view_mode TEXT NOT NULL DEFAULT 'board'; auto_start_human_reviews INTEGER NOT NULL DEFAULT 0;
    tasks_sort_by_priority INTEGER NOT NULL DEFAULT 0; show_done INTEGER NOT NULL DEFAULT 0;
    human_review_model TEXT DEFAULT ''; show_idle_agents INTEGER NOT NULL DEFAULT 1;
    worktree_directory TEXT NOT NULL DEFAULT ''; git_fetch_interval_seconds INTEGER NOT NULL DEFAULT 180;
    agent_launch_primary TEXT NOT NULL DEFAULT 'pair'; build_model TEXT NOT NULL DEFAULT '';
    pair_model TEXT NOT NULL DEFAULT ''; effort TEXT NOT NULL DEFAULT ''; model_registry TEXT DEFAULT NULL;
    subscription_savings_multiplier REAL NOT NULL DEFAULT 1.0; usage_date_preset TEXT NOT NULL DEFAULT '7d';
    usage_date_min TEXT NOT NULL DEFAULT ''; usage_date_max TEXT NOT NULL DEFAULT '';
    codex_approval_policy TEXT NOT NULL DEFAULT 'never'; codex_sandbox_mode TEXT NOT NULL DEFAULT 'workspace-write';
    codex_reasoning_effort TEXT NOT NULL DEFAULT 'medium'; codex_web_search_mode TEXT NOT NULL DEFAULT 'cached';
    codex_network_access_enabled INTEGER NOT NULL DEFAULT 0; anthropic_engine TEXT NOT NULL DEFAULT 'sdk';
    favorite_models TEXT NOT NULL DEFAULT '[]'; bridge_http_port INTEGER NOT NULL DEFAULT 19275;
    bridge_http_token TEXT NOT NULL DEFAULT ''; bridge_http_enabled INTEGER NOT NULL DEFAULT 0;
    otlp_endpoint TEXT NOT NULL DEFAULT ''; otlp_username TEXT NOT NULL DEFAULT '';
    otlp_push_interval_seconds INTEGER NOT NULL DEFAULT 15;
    sandbox_health_probe_interval_ms INTEGER NOT NULL DEFAULT 30000`,
  repositories: `
    id TEXT PRIMARY KEY; name TEXT NOT NULL; directory_path TEXT NOT NULL UNIQUE; is_open INTEGER NOT NULL DEFAULT 0;
    window_width INTEGER; window_height INTEGER; window_x INTEGER; window_y INTEGER;
    created_at TEXT NOT NULL DEFAULT (datetime('now')); last_opened_at TEXT; vcs_username TEXT;
    poll_interval_seconds INTEGER NOT NULL DEFAULT 60; continuous_work INTEGER NOT NULL DEFAULT 0;
    worker_queue_expanded INTEGER NOT NULL DEFAULT 0; reviewer_queue_expanded INTEGER NOT NULL DEFAULT 0;
    activity_sidebar_visible INTEGER NOT NULL DEFAULT 0; has_ever_created_issue INTEGER NOT NULL DEFAULT 0;
    sidebar_width INTEGER NOT NULL DEFAULT 270; active_tab_id TEXT; runtime_target INTEGER NOT NULL DEFAULT 1;
    docker_context TEXT NOT NULL DEFAULT ''; container_shutdown_behavior INTEGER NOT NULL DEFAULT 1;
    sandbox_name TEXT NOT NULL DEFAULT ''; sandbox_data_directory TEXT NOT NULL DEFAULT '';
    open_terminals_in_sandbox INTEGER NOT NULL DEFAULT 1; run_code_in_sandbox INTEGER NOT NULL DEFAULT 1;
    scm_credential_declined INTEGER NOT NULL DEFAULT 0; agents_may_merge INTEGER NOT NULL DEFAULT 0;
    tour_ended INTEGER NOT NULL DEFAULT 0`,
  repository_window_tab: `
    id TEXT PRIMARY KEY; repository_window_id TEXT NOT NULL REFERENCES repositories(id) ON DELETE CASCADE;
    name TEXT NOT NULL; is_active INTEGER NOT NULL DEFAULT 0; sort_order INTEGER NOT NULL DEFAULT 0;
    created_at TEXT NOT NULL DEFAULT (datetime('now')); type TEXT NOT NULL DEFAULT 'TERMINAL'; worktree_path TEXT;
    repository_window_tab_role_id TEXT REFERENCES repository_window_tab_role(id); base_branch TEXT;
    shell_type TEXT NOT NULL DEFAULT 'TERMINAL'; trusted INTEGER NOT NULL DEFAULT 0; last_status_update TEXT;
    dispatched_issue_number TEXT DEFAULT ''; dispatched_issue_title TEXT DEFAULT ''; session_id TEXT;
    pr_number INTEGER; runtime TEXT; launch_params TEXT; pr_url TEXT; working_dir TEXT; git_branch TEXT;
    is_completed INTEGER NOT NULL DEFAULT 0; command TEXT; spawn_model TEXT; spawn_runtime TEXT;
    first_created_issue_number INTEGER; first_created_issue_title TEXT; last_created_issue_number INTEGER;
    last_created_issue_title TEXT; following_issue_number INTEGER; dispatched_issue_uri TEXT;
    pr_view_shown INTEGER NOT NULL DEFAULT 0; pr_was_read INTEGER NOT NULL DEFAULT 0;
    UNIQUE (repository_window_id, name)`,
  unfinished_messages: `
    repository_window_tab_id TEXT PRIMARY KEY REFERENCES repository_window_tab(id) ON DELETE CASCADE;
    messages TEXT NOT NULL`,
  repository_window_tab_role: `
    id TEXT PRIMARY KEY; name TEXT NOT NULL UNIQUE; display_name TEXT NOT NULL; description TEXT NOT NULL;
    sort_order INTEGER NOT NULL DEFAULT 0`,
  repository_window_subtab: `
    id TEXT PRIMARY KEY;
    repository_window_tab_id TEXT NOT NULL REFERENCES repository_window_tab(id) ON DELETE CASCADE; name TEXT NOT NULL;
    type TEXT NOT NULL DEFAULT 'TERMINAL'; sort_order INTEGER NOT NULL DEFAULT 0;
    created_at TEXT NOT NULL DEFAULT (datetime('now')); is_run_config INTEGER NOT NULL DEFAULT 0;
    UNIQUE (repository_window_tab_id, name)`,
  ide_configurations: `
    id TEXT PRIMARY KEY; name TEXT NOT NULL; command TEXT NOT NULL; is_default INTEGER NOT NULL DEFAULT 0;
    sort_order INTEGER NOT NULL DEFAULT 0; is_active INTEGER NOT NULL DEFAULT 0`,
  local_issue_states: `
    id TEXT PRIMARY KEY; repository_window_id TEXT NOT NULL REFERENCES repositories(id) ON DELETE CASCADE;
    name TEXT NOT NULL; UNIQUE (repository_window_id, name)`,
  local_issue_statuses: `
    id TEXT PRIMARY KEY; repository_window_id TEXT NOT NULL REFERENCES repositories(id) ON DELETE CASCADE;
    name TEXT NOT NULL; state_id TEXT NOT NULL REFERENCES local_issue_states(id) ON DELETE CASCADE;
    sort_order INTEGER NOT NULL DEFAULT 0; workflow_id TEXT; UNIQUE (repository_window_id, name)`,
  local_issues: `
    id TEXT PRIMARY KEY; number INTEGER NOT NULL;
    repository_window_id TEXT NOT NULL REFERENCES repositories(id) ON DELETE CASCADE; key TEXT NOT NULL;
    title TEXT NOT NULL; body TEXT NOT NULL DEFAULT ''; status_id TEXT NOT NULL REFERENCES local_issue_statuses(id);
    issuetype TEXT NOT NULL DEFAULT 'Task'; parent_id TEXT; assignee TEXT NOT NULL DEFAULT '';
    created_at TEXT NOT NULL DEFAULT (datetime('now')); updated_at TEXT NOT NULL DEFAULT (datetime('now')); rank REAL;
    labels TEXT NOT NULL DEFAULT '[]'; UNIQUE (repository_window_id, number);
    INDEX idx_local_issues_repo_status (repository_window_id, status_id);
    INDEX idx_local_issues_repo_parent (repository_window_id, parent_id)`,
  issue_pull_request: `
    repository_window_id TEXT NOT NULL REFERENCES repositories(id) ON DELETE CASCADE; host TEXT NOT NULL;
    pr_number INTEGER NOT NULL; head_branch TEXT NOT NULL; tracker TEXT NOT NULL; issue_number INTEGER NOT NULL;
    PRIMARY KEY (repository_window_id, host, pr_number)`,
  issue_run: `
    repository_window_id TEXT NOT NULL REFERENCES repositories(id) ON DELETE CASCADE; tracker TEXT NOT NULL;
    issue_number INTEGER NOT NULL; role TEXT NOT NULL; in_a_row INTEGER NOT NULL; rounds INTEGER NOT NULL;
    started_at INTEGER NOT NULL; given_up_because TEXT; PRIMARY KEY (repository_window_id, tracker, issue_number)`,
  allowed_issue_branch: `
    repository_window_id TEXT NOT NULL REFERENCES repositories(id) ON DELETE CASCADE; tracker TEXT NOT NULL;
    issue_number INTEGER NOT NULL; branch TEXT NOT NULL;
    PRIMARY KEY (repository_window_id, tracker, issue_number, branch)`,
  made_branch: `
    repository_window_id TEXT NOT NULL REFERENCES repositories(id) ON DELETE CASCADE; name TEXT NOT NULL;
    worktree_path TEXT NOT NULL; PRIMARY KEY (repository_window_id, name)`,
  agent_branch: `
    repository_window_id TEXT NOT NULL REFERENCES repositories(id) ON DELETE CASCADE; name TEXT NOT NULL;
    PRIMARY KEY (repository_window_id, name)`,
  local_pull_requests: `
    id TEXT PRIMARY KEY; number INTEGER NOT NULL;
    repository_window_id TEXT NOT NULL REFERENCES repositories(id) ON DELETE CASCADE; issue_number INTEGER;
    title TEXT NOT NULL; body TEXT NOT NULL DEFAULT ''; head_branch TEXT NOT NULL; base_branch TEXT NOT NULL;
    status TEXT NOT NULL DEFAULT 'open'; draft INTEGER NOT NULL DEFAULT 0; merged_at TEXT;
    created_at TEXT NOT NULL DEFAULT (datetime('now')); updated_at TEXT NOT NULL DEFAULT (datetime('now'));
    head_oid TEXT; merge_oid TEXT; UNIQUE (repository_window_id, number)`,
  local_pr_comments: `
    id TEXT PRIMARY KEY; number INTEGER NOT NULL; pr_number INTEGER NOT NULL;
    repository_window_id TEXT NOT NULL REFERENCES repositories(id) ON DELETE CASCADE; body TEXT NOT NULL; path TEXT;
    line INTEGER; start_line INTEGER; commit_sha TEXT; comment_type TEXT NOT NULL DEFAULT 'comment';
    author TEXT NOT NULL DEFAULT ''; created_at TEXT NOT NULL DEFAULT (datetime('now'));
    updated_at TEXT NOT NULL DEFAULT (datetime('now')); UNIQUE (repository_window_id, number)`,
  local_comments: `
    id TEXT PRIMARY KEY; issue_number INTEGER NOT NULL;
    repository_window_id TEXT NOT NULL REFERENCES repositories(id) ON DELETE CASCADE; body TEXT NOT NULL;
    author TEXT NOT NULL DEFAULT ''; created_at TEXT NOT NULL DEFAULT (datetime('now'));
    updated_at TEXT NOT NULL DEFAULT (datetime('now'))`,
  local_issue_links: `
    repository_window_id TEXT NOT NULL REFERENCES repositories(id) ON DELETE CASCADE; outward_number INTEGER NOT NULL;
    inward_number INTEGER NOT NULL; PRIMARY KEY (repository_window_id, outward_number, inward_number)`,
  ivra_issue: `
    id TEXT PRIMARY KEY; issue_key TEXT NOT NULL; title TEXT NOT NULL; uri TEXT NOT NULL UNIQUE;
    parent_issue_id TEXT NOT NULL REFERENCES ivra_issue(id); created_at TEXT NOT NULL DEFAULT (datetime('now'));
    updated_at TEXT NOT NULL DEFAULT (datetime('now')); INDEX idx_ivra_issue_parent (parent_issue_id)`,
  ivra_issue_claude_session: `
    ivra_issue_id TEXT NOT NULL REFERENCES ivra_issue(id);
    session_id TEXT NOT NULL REFERENCES claude_session(session_id); repository_window_id TEXT NOT NULL;
    worktree_path TEXT; command TEXT; linked_at TEXT NOT NULL DEFAULT (datetime('now'));
    link_type TEXT NOT NULL DEFAULT 'dispatch'; PRIMARY KEY (ivra_issue_id, session_id);
    INDEX idx_ivra_issue_claude_session_repo (repository_window_id);
    INDEX idx_ivra_issue_claude_session_session (session_id)`,
  ivra_issue_codex_session: `
    ivra_issue_id TEXT NOT NULL REFERENCES ivra_issue(id);
    thread_id TEXT NOT NULL REFERENCES codex_session(thread_id); repository_window_id TEXT NOT NULL DEFAULT '';
    worktree_path TEXT; command TEXT; linked_at TEXT NOT NULL DEFAULT (datetime('now'));
    link_type TEXT NOT NULL DEFAULT 'dispatch'; PRIMARY KEY (ivra_issue_id, thread_id);
    INDEX idx_ivra_issue_codex_session_repo (repository_window_id);
    INDEX idx_ivra_issue_codex_session_thread (thread_id)`,
  ivra_issue_opencode_session: `
    ivra_issue_id TEXT NOT NULL REFERENCES ivra_issue(id);
    session_id TEXT NOT NULL REFERENCES opencode_session(session_id); repository_window_id TEXT NOT NULL DEFAULT '';
    worktree_path TEXT; command TEXT; linked_at TEXT NOT NULL DEFAULT (datetime('now'));
    link_type TEXT NOT NULL DEFAULT 'dispatch'; PRIMARY KEY (ivra_issue_id, session_id);
    INDEX idx_ivra_issue_opencode_session_repo (repository_window_id);
    INDEX idx_ivra_issue_opencode_session_session (session_id)`,
  claude_session: `
    session_id TEXT PRIMARY KEY; file_path TEXT; cwd TEXT NOT NULL; git_branch TEXT NOT NULL DEFAULT '';
    started_at TEXT; ended_at TEXT; request_count INTEGER NOT NULL DEFAULT 0; input_tokens INTEGER NOT NULL DEFAULT 0;
    output_tokens INTEGER NOT NULL DEFAULT 0; cache_write_tokens INTEGER NOT NULL DEFAULT 0;
    cache_read_tokens INTEGER NOT NULL DEFAULT 0; cache_write_1h_tokens INTEGER NOT NULL DEFAULT 0;
    cache_write_5m_tokens INTEGER NOT NULL DEFAULT 0; total_input_tokens INTEGER NOT NULL DEFAULT 0;
    cache_hit_rate REAL NOT NULL DEFAULT 0; duration_seconds INTEGER NOT NULL DEFAULT 0;
    model TEXT NOT NULL DEFAULT ''; parent_session_id TEXT REFERENCES claude_session(session_id); subagent_type TEXT;
    subagent_description TEXT; first_request_start_at TEXT; first_request_end_at TEXT; last_request_start_at TEXT;
    last_request_end_at TEXT; last_ingested_at TEXT; ingestion_duration INTEGER;
    created_at TEXT NOT NULL DEFAULT (datetime('now')); updated_at TEXT NOT NULL DEFAULT (datetime('now'));
    merged_prs INTEGER NOT NULL DEFAULT 0; repository_window_id TEXT NOT NULL DEFAULT '';
    repository_window_tab_id TEXT; tab_title TEXT; INDEX idx_claude_session_parent (parent_session_id)`,
  claude_request: `
    id INTEGER PRIMARY KEY AUTOINCREMENT; session_id TEXT NOT NULL REFERENCES claude_session(session_id);
    index INTEGER NOT NULL; message_id TEXT NOT NULL; timestamp TEXT NOT NULL DEFAULT '';
    model TEXT NOT NULL DEFAULT ''; input_tokens INTEGER NOT NULL DEFAULT 0; output_tokens INTEGER NOT NULL DEFAULT 0;
    cache_write_tokens INTEGER NOT NULL DEFAULT 0; cache_read_tokens INTEGER NOT NULL DEFAULT 0;
    cache_write_1h_tokens INTEGER NOT NULL DEFAULT 0; cache_write_5m_tokens INTEGER NOT NULL DEFAULT 0;
    total_input_tokens INTEGER NOT NULL DEFAULT 0; hit_rate REAL NOT NULL DEFAULT 0;
    cum_cache_write_tokens INTEGER NOT NULL DEFAULT 0; cum_cache_read_tokens INTEGER NOT NULL DEFAULT 0;
    cum_total_input_tokens INTEGER NOT NULL DEFAULT 0; list_cost_usd REAL; UNIQUE (session_id, message_id)`,
  claude_request_sum: `
    session_id TEXT NOT NULL; model TEXT NOT NULL; time INTEGER NOT NULL; request_count INTEGER NOT NULL;
    input_tokens INTEGER NOT NULL; output_tokens INTEGER NOT NULL; cache_write_tokens INTEGER NOT NULL;
    cache_write_5m_tokens INTEGER NOT NULL; cache_write_1h_tokens INTEGER NOT NULL; cache_read_tokens INTEGER NOT NULL;
    list_cost_usd REAL NOT NULL; PRIMARY KEY (session_id, model, time)`,
  claude_account: 'session_id TEXT PRIMARY KEY; account TEXT NOT NULL',
  claude_request_line: `
    id INTEGER PRIMARY KEY AUTOINCREMENT;
    claude_request_id INTEGER NOT NULL REFERENCES claude_request(id) ON DELETE CASCADE; line_index INTEGER NOT NULL;
    timestamp TEXT NOT NULL DEFAULT ''; content_types TEXT NOT NULL DEFAULT '[]';
    content_count INTEGER NOT NULL DEFAULT 0; INDEX idx_claude_request_line_request (claude_request_id)`,
  codex_session: `
    thread_id TEXT PRIMARY KEY; file_path TEXT; cwd TEXT NOT NULL; model TEXT NOT NULL DEFAULT ''; started_at TEXT;
    ended_at TEXT; request_count INTEGER NOT NULL DEFAULT 0; input_tokens INTEGER NOT NULL DEFAULT 0;
    output_tokens INTEGER NOT NULL DEFAULT 0; reasoning_output_tokens INTEGER NOT NULL DEFAULT 0;
    cached_input_tokens INTEGER NOT NULL DEFAULT 0; total_tokens INTEGER NOT NULL DEFAULT 0;
    duration_seconds INTEGER NOT NULL DEFAULT 0; repository_window_id TEXT NOT NULL DEFAULT '';
    repository_window_tab_id TEXT; tab_title TEXT; first_request_start_at TEXT; first_request_end_at TEXT;
    last_request_start_at TEXT; last_request_end_at TEXT; last_ingested_at TEXT; ingestion_duration INTEGER;
    merged_prs INTEGER NOT NULL DEFAULT 0; created_at TEXT NOT NULL DEFAULT (datetime('now'));
    updated_at TEXT NOT NULL DEFAULT (datetime('now'))`,
  codex_request: `
    id INTEGER PRIMARY KEY AUTOINCREMENT; thread_id TEXT NOT NULL REFERENCES codex_session(thread_id);
    index INTEGER NOT NULL; message_id TEXT NOT NULL; timestamp TEXT NOT NULL DEFAULT '';
    model TEXT NOT NULL DEFAULT ''; input_tokens INTEGER NOT NULL DEFAULT 0; output_tokens INTEGER NOT NULL DEFAULT 0;
    reasoning_output_tokens INTEGER NOT NULL DEFAULT 0; cached_input_tokens INTEGER NOT NULL DEFAULT 0;
    total_tokens INTEGER NOT NULL DEFAULT 0; cost_usd REAL; UNIQUE (thread_id, message_id)`,
  opencode_session: `
    session_id TEXT PRIMARY KEY; cwd TEXT NOT NULL DEFAULT ''; model TEXT NOT NULL DEFAULT '';
    provider TEXT NOT NULL DEFAULT ''; started_at TEXT; ended_at TEXT; request_count INTEGER NOT NULL DEFAULT 0;
    input_tokens INTEGER NOT NULL DEFAULT 0; output_tokens INTEGER NOT NULL DEFAULT 0;
    reasoning_output_tokens INTEGER NOT NULL DEFAULT 0; cache_write_tokens INTEGER NOT NULL DEFAULT 0;
    cache_read_tokens INTEGER NOT NULL DEFAULT 0; total_tokens INTEGER NOT NULL DEFAULT 0;
    duration_seconds INTEGER NOT NULL DEFAULT 0; repository_window_id TEXT NOT NULL DEFAULT '';
    repository_window_tab_id TEXT; tab_title TEXT; first_request_start_at TEXT; first_request_end_at TEXT;
    last_request_start_at TEXT; last_request_end_at TEXT; last_ingested_at TEXT; ingestion_duration INTEGER;
    merged_prs INTEGER NOT NULL DEFAULT 0; created_at TEXT NOT NULL DEFAULT (datetime('now'));
    updated_at TEXT NOT NULL DEFAULT (datetime('now'))`,
  opencode_request: `
    id INTEGER PRIMARY KEY AUTOINCREMENT; session_id TEXT NOT NULL REFERENCES opencode_session(session_id);
    index INTEGER NOT NULL; message_id TEXT NOT NULL; timestamp TEXT NOT NULL DEFAULT '';
    model TEXT NOT NULL DEFAULT ''; provider TEXT NOT NULL DEFAULT ''; input_tokens INTEGER NOT NULL DEFAULT 0;
    output_tokens INTEGER NOT NULL DEFAULT 0; reasoning_output_tokens INTEGER NOT NULL DEFAULT 0;
    cache_write_tokens INTEGER NOT NULL DEFAULT 0; cache_read_tokens INTEGER NOT NULL DEFAULT 0;
    total_tokens INTEGER NOT NULL DEFAULT 0; cost_usd REAL; UNIQUE (session_id, message_id)`,
  opencode_request_sum: `
    session_id TEXT NOT NULL; model TEXT NOT NULL; time INTEGER NOT NULL; request_count INTEGER NOT NULL;
    input_tokens INTEGER NOT NULL; output_tokens INTEGER NOT NULL; reasoning_output_tokens INTEGER NOT NULL;
    cache_write_tokens INTEGER NOT NULL; cache_read_tokens INTEGER NOT NULL; cost_usd REAL NOT NULL;
    PRIMARY KEY (session_id, model, time)`,
}

// Only the end of the history counts. A column that one migration adds and a later one drops must
// not be declared: repository_window_tab once had is_primary, which the entry for version 13 in
// the migrations test still fills, and the declaration above no longer has it.
it('ends with the declared tables, columns, keys and indexes', async () => {
  // Called without a version, unlike in the migrations test, since the comparison needs a database
  // on which all migrations have run.
  const connection = await openTestDatabase()
  // Names that begin with sqlite_ belong to SQLite itself. It adds sqlite_sequence as soon as a
  // table uses AUTOINCREMENT, as claude_request does, and without the filter that table would turn
  // up undeclared. The table schema_migrations does count, although runMigrations creates it
  // before it applies the first file. The CREATE text is fetched along with the name because
  // describeTable needs it to recognise AUTOINCREMENT.
  const tables = connection.queryAll<{ name: string; sql: string }>(
    "SELECT name, sql FROM sqlite_master WHERE type = 'table' AND name NOT LIKE 'sqlite_%'",
  )

  // An entry ends at a semicolon followed by white space, and a line break counts as such, so the
  // lines above may be wrapped between entries but not within one. For app_state this gives "key
  // TEXT PRIMARY KEY" and "value TEXT NOT NULL". The last entry takes no semicolon: after the trim
  // no white space would follow it, and it would stay in the text.
  const declared = Object.entries(expected).map(([name, text]) => [name, text.trim().split(/;\s+/)])
  // As objects keyed by table name the two sides may list their tables in different orders, while
  // a table that is missing or added on one side still fails. Within a table the lists are
  // compared by position. The order of columns is thus part of the schema, and it has to be,
  // because it decides what SELECT * returns and where an INSERT without column names puts its
  // values.
  expect(Object.fromEntries(tables.map(({ name, sql }) => [name, describeTable(connection, name, sql)]))).toEqual(
    Object.fromEntries(declared),
  )
  // These objects have no columns to describe, so their names have to do, and a changed body does
  // not show up here. The rows are compared in the order in which SQLite returns them, so a new
  // name has to be added at its place in that order and not just anywhere.
  expect(connection.queryAll("SELECT name FROM sqlite_master WHERE type IN ('view', 'trigger')")).toEqual([
    { name: 'sum_new_claude_request' },
    { name: 'sum_changed_claude_request' },
    { name: 'sum_removed_claude_request' },
    { name: 'sum_new_opencode_request' },
    { name: 'sum_changed_opencode_request' },
  ])
})

interface Column {
  /**
   * Comes without quotes even where SQL needs them. The column index of claude_request has to be
   * quoted in an INSERT, but it is declared above as plain index.
   */
  name: string
  /**
   * The type from the declaration, such as TEXT, INTEGER or REAL. It is also part of the text that
   * is searched for in the CREATE statement to find AUTOINCREMENT, so both have to be spelled
   * alike.
   */
  type: string
  /**
   * It is 1 or 0, and a 0 drops out of the description. SQLite does not derive NOT NULL from a
   * text primary key in an ordinary table, which is why "id TEXT PRIMARY KEY" stands above without
   * it.
   */
  notnull: number
  /**
   * The SQL text of the default and not its value: 13 arrives as a string, and 'dark' still has
   * its quotes. Null means that no default was declared. An explicit DEFAULT NULL arrives as the
   * text NULL instead, which is how model_registry keeps its "DEFAULT NULL" in the description.
   */
  dflt_value: string | null
  /**
   * It is 0 outside the primary key and otherwise the column's place in it, counted from 1. In
   * issue_pull_request the columns repository_window_id, host and pr_number have 1, 2 and 3.
   */
  pk: number
}

function describeTable(connection: DatabaseConnection, table: string, sql: string): string[] {
  const columns = connection.queryAll<Column>('SELECT * FROM pragma_table_info(?)', table)
  // One row for each column that refers to another table. Here from is the column in the table
  // being described, while table and to name the table and the column it points to, so table in a
  // row is not the parameter of the same name.
  const references = connection.queryAll<{ table: string; from: string; to: string; on_delete: string }>(
    'SELECT * FROM pragma_foreign_key_list(?)',
    table,
  )
  // SQLite lists the newest index first, so the descending seq brings them back into the order of
  // their creation. For local_issues that puts the UNIQUE pair before the two indexes that are
  // declared after it. The origin tells where an index comes from: pk for a primary key, u for a
  // UNIQUE constraint, c for CREATE INDEX. An INTEGER PRIMARY KEY has no index in this list, so
  // single keys are read from the columns instead. The names of an index's columns are fetched
  // separately, in index order.
  const indexes = connection
    .queryAll<{ name: string; origin: string }>('SELECT * FROM pragma_index_list(?) ORDER BY seq DESC', table)
    .map((index) => ({
      ...index,
      columns: connection
        .queryAll<{ name: string }>('SELECT name FROM pragma_index_info(?)', index.name)
        .map(({ name }) => name),
    }))
  // In a key over several columns each of them has a pk above 0, and marking each as PRIMARY KEY
  // would describe several keys. For issue_run, with three such columns, this is false, and the
  // key appears once among the entries after the columns.
  const singleKey = columns.filter(({ pk }) => pk > 0).length === 1

  // Writes one column as it is declared above. The order of the parts is fixed here, so the
  // declaration has to follow it whatever order a migration used: type, key, NOT NULL, DEFAULT,
  // UNIQUE, then the reference.
  const describeColumn = ({ name, type, notnull, dflt_value: value, pk }: Column) => {
    const reference = references.find(({ from }) => from === name)
    // SQLite reports the expression of a default without its parentheses.
    const fallback = value?.includes('(') ? `(${value})` : value
    // Parts that do not apply come out as false, 0 or undefined and are filtered away before
    // joining. A created_at column keeps three parts and reads "created_at TEXT NOT NULL DEFAULT
    // (datetime('now'))". For UNIQUE the index columns are turned into a string: ["uri"] becomes
    // "uri" and matches that column, whereas a pair becomes "repository_window_id,name" and
    // matches neither of its columns. AUTOINCREMENT is found only by its wording in the CREATE
    // statement. NO ACTION is what SQLite reports when no ON DELETE was written, so it is left
    // out.
    return [
      `${name} ${type}`,
      pk && singleKey && 'PRIMARY KEY',
      sql.includes(`${name} ${type} PRIMARY KEY AUTOINCREMENT`) && 'AUTOINCREMENT',
      notnull && 'NOT NULL',
      value !== null && `DEFAULT ${fallback}`,
      indexes.some(({ origin, columns }) => origin === 'u' && String(columns) === name) && 'UNIQUE',
      reference && `REFERENCES ${reference.table}(${reference.to})`,
      reference && reference.on_delete !== 'NO ACTION' && `ON DELETE ${reference.on_delete}`,
    ]
      .filter(Boolean)
      .join(' ')
  }
  // Indexes behind constraints have names that SQLite made up, so they are described by their
  // keyword alone. The origin c is missing on purpose: the lookup then yields undefined, and the
  // fallback below writes INDEX with the name from the migration.
  const keywords: Record<string, string> = { pk: 'PRIMARY KEY', u: 'UNIQUE' }
  // Keys and UNIQUE constraints on one column are already written with that column and would
  // appear twice. An index from CREATE INDEX has no other place, so it is kept even with a single
  // column. For ivra_issue the indexes behind id and uri are dropped and "INDEX
  // idx_ivra_issue_parent (parent_issue_id)" remains.
  const keys = indexes
    .filter(({ origin, columns }) => origin === 'c' || columns.length > 1)
    .map(({ name, origin, columns }) => `${keywords[origin] ?? `INDEX ${name}`} (${columns.join(', ')})`)
  // Columns come first and keys after them, as in the declarations, because the lists are compared
  // by position. For local_issues that makes 14 columns, then the UNIQUE pair, then two indexes,
  // 17 entries in all.
  return [...columns.map(describeColumn), ...keys]
}
