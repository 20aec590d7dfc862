CREATE TABLE local_pr_comments (
  id TEXT PRIMARY KEY,
  number INTEGER NOT NULL,
  pr_number INTEGER NOT NULL,
  repository_window_id TEXT NOT NULL REFERENCES repositories(id) ON DELETE CASCADE,
  body TEXT NOT NULL,
  path TEXT,
  line INTEGER,
  start_line INTEGER,
  commit_sha TEXT,
  comment_type TEXT NOT NULL DEFAULT 'comment',
  author TEXT NOT NULL DEFAULT '',
  created_at TEXT NOT NULL DEFAULT (datetime('now')),
  updated_at TEXT NOT NULL DEFAULT (datetime('now')),
  UNIQUE (repository_window_id, number)
);
