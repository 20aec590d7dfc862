CREATE TABLE ivra_issue (
  id TEXT PRIMARY KEY,
  issue_key TEXT NOT NULL,
  title TEXT NOT NULL,
  uri TEXT NOT NULL UNIQUE,
  parent_issue_id TEXT NOT NULL REFERENCES ivra_issue(id),
  created_at TEXT NOT NULL DEFAULT (datetime('now')),
  updated_at TEXT NOT NULL DEFAULT (datetime('now'))
);

CREATE INDEX idx_ivra_issue_parent ON ivra_issue (parent_issue_id);
