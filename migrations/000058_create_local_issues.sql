CREATE TABLE local_issues (
  id TEXT PRIMARY KEY,
  number INTEGER NOT NULL,
  repository_window_id TEXT NOT NULL REFERENCES repositories(id) ON DELETE CASCADE,
  key TEXT NOT NULL,
  title TEXT NOT NULL,
  body TEXT NOT NULL DEFAULT '',
  status_id TEXT NOT NULL REFERENCES local_issue_statuses(id),
  issuetype TEXT NOT NULL DEFAULT 'Task',
  parent_id TEXT,
  assignee TEXT NOT NULL DEFAULT '',
  created_at TEXT NOT NULL DEFAULT (datetime('now')),
  updated_at TEXT NOT NULL DEFAULT (datetime('now')),
  UNIQUE (repository_window_id, number)
);

CREATE INDEX idx_local_issues_repo_status ON local_issues (repository_window_id, status_id);
CREATE INDEX idx_local_issues_repo_parent ON local_issues (repository_window_id, parent_id);
