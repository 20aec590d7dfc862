-- Tables that refer to these keep their rows, because the keys are off while this runs.
CREATE TABLE claude_request_new (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  session_id TEXT NOT NULL REFERENCES claude_session(session_id),
  "index" INTEGER NOT NULL,
  message_id TEXT NOT NULL,
  timestamp TEXT NOT NULL DEFAULT '',
  model TEXT NOT NULL DEFAULT '',
  input_tokens INTEGER NOT NULL DEFAULT 0,
  output_tokens INTEGER NOT NULL DEFAULT 0,
  cache_write_tokens INTEGER NOT NULL DEFAULT 0,
  cache_read_tokens INTEGER NOT NULL DEFAULT 0,
  cache_write_1h_tokens INTEGER NOT NULL DEFAULT 0,
  cache_write_5m_tokens INTEGER NOT NULL DEFAULT 0,
  total_input_tokens INTEGER NOT NULL DEFAULT 0,
  hit_rate REAL NOT NULL DEFAULT 0,
  cum_cache_write_tokens INTEGER NOT NULL DEFAULT 0,
  cum_cache_read_tokens INTEGER NOT NULL DEFAULT 0,
  cum_total_input_tokens INTEGER NOT NULL DEFAULT 0,
  UNIQUE (session_id, message_id)
);

INSERT INTO claude_request_new (
  id, session_id, "index", message_id, timestamp, model, input_tokens, output_tokens, cache_write_tokens,
  cache_read_tokens, cache_write_1h_tokens, cache_write_5m_tokens, total_input_tokens, hit_rate,
  cum_cache_write_tokens, cum_cache_read_tokens, cum_total_input_tokens
)
SELECT
  id, session_id, "index", message_id, timestamp, model, input_tokens, output_tokens, cache_write_tokens,
  cache_read_tokens, cache_write_1h_tokens, cache_write_5m_tokens, total_input_tokens, hit_rate,
  cum_cache_write_tokens, cum_cache_read_tokens, cum_total_input_tokens
FROM claude_request;

DROP TABLE claude_request;
ALTER TABLE claude_request_new RENAME TO claude_request;

CREATE TABLE claude_session_new (
  session_id TEXT PRIMARY KEY,
  file_path TEXT,
  cwd TEXT NOT NULL,
  git_branch TEXT NOT NULL DEFAULT '',
  started_at TEXT,
  ended_at TEXT,
  request_count INTEGER NOT NULL DEFAULT 0,
  input_tokens INTEGER NOT NULL DEFAULT 0,
  output_tokens INTEGER NOT NULL DEFAULT 0,
  cache_write_tokens INTEGER NOT NULL DEFAULT 0,
  cache_read_tokens INTEGER NOT NULL DEFAULT 0,
  cache_write_1h_tokens INTEGER NOT NULL DEFAULT 0,
  cache_write_5m_tokens INTEGER NOT NULL DEFAULT 0,
  total_input_tokens INTEGER NOT NULL DEFAULT 0,
  cache_hit_rate REAL NOT NULL DEFAULT 0,
  duration_seconds INTEGER NOT NULL DEFAULT 0,
  model TEXT NOT NULL DEFAULT '',
  parent_session_id TEXT REFERENCES claude_session(session_id),
  subagent_type TEXT,
  subagent_description TEXT,
  first_request_start_at TEXT,
  first_request_end_at TEXT,
  last_request_start_at TEXT,
  last_request_end_at TEXT,
  last_ingested_at TEXT,
  ingestion_duration INTEGER,
  created_at TEXT NOT NULL DEFAULT (datetime('now')),
  updated_at TEXT NOT NULL DEFAULT (datetime('now'))
);

INSERT INTO claude_session_new (
  session_id, file_path, cwd, git_branch, started_at, ended_at, request_count, input_tokens, output_tokens,
  cache_write_tokens, cache_read_tokens, cache_write_1h_tokens, cache_write_5m_tokens, total_input_tokens,
  cache_hit_rate, duration_seconds, parent_session_id, subagent_type, subagent_description,
  first_request_start_at, first_request_end_at, last_request_start_at, last_request_end_at, last_ingested_at,
  ingestion_duration, created_at, updated_at
)
SELECT
  session_id, file_path, cwd, git_branch, started_at, ended_at, request_count, input_tokens, output_tokens,
  cache_write_tokens, cache_read_tokens, cache_write_1h_tokens, cache_write_5m_tokens, total_input_tokens,
  cache_hit_rate, duration_seconds, parent_session_id, subagent_type, subagent_description,
  first_request_start_at, first_request_end_at, last_request_start_at, last_request_end_at, last_ingested_at,
  ingestion_duration, created_at, updated_at
FROM claude_session;

DROP TABLE claude_session;
ALTER TABLE claude_session_new RENAME TO claude_session;

CREATE TABLE claude_request_line_new (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  claude_request_id INTEGER NOT NULL REFERENCES claude_request(id) ON DELETE CASCADE,
  line_index INTEGER NOT NULL,
  timestamp TEXT NOT NULL DEFAULT '',
  content_types TEXT NOT NULL DEFAULT '[]',
  content_count INTEGER NOT NULL DEFAULT 0
);

INSERT INTO claude_request_line_new (
  id, claude_request_id, line_index, timestamp, content_types, content_count
)
SELECT
  id, claude_request_id, line_index, timestamp, content_types, content_count
FROM claude_request_line;

DROP TABLE claude_request_line;
ALTER TABLE claude_request_line_new RENAME TO claude_request_line;
