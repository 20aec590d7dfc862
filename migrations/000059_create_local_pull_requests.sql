CREATE TABLE local_pull_requests (
  id TEXT PRIMARY KEY,
  number INTEGER NOT NULL,
  repository_window_id TEXT NOT NULL REFERENCES repositories(id) ON DELETE CASCADE,
  issue_number INTEGER,
  title TEXT NOT NULL,
  body TEXT NOT NULL DEFAULT '',
  head_branch TEXT NOT NULL,
  base_branch TEXT NOT NULL,
  status TEXT NOT NULL DEFAULT 'open',
  draft INTEGER NOT NULL DEFAULT 0,
  merged_at TEXT,
  created_at TEXT NOT NULL DEFAULT (datetime('now')),
  updated_at TEXT NOT NULL DEFAULT (datetime('now')),
  UNIQUE (repository_window_id, number)
);
