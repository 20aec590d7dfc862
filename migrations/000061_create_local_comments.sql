CREATE TABLE local_comments (
  id TEXT PRIMARY KEY,
  issue_number INTEGER NOT NULL,
  repository_window_id TEXT NOT NULL REFERENCES repositories(id) ON DELETE CASCADE,
  body TEXT NOT NULL,
  author TEXT NOT NULL DEFAULT '',
  created_at TEXT NOT NULL DEFAULT (datetime('now')),
  updated_at TEXT NOT NULL DEFAULT (datetime('now'))
);
