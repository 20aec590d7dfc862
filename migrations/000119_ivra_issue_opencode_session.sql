CREATE TABLE IF NOT EXISTS ivra_issue_opencode_session (
  ivra_issue_id TEXT NOT NULL REFERENCES ivra_issue(id),
  session_id TEXT NOT NULL REFERENCES opencode_session(session_id),
  repository_window_id TEXT NOT NULL DEFAULT '',
  worktree_path TEXT,
  command TEXT,
  linked_at TEXT NOT NULL DEFAULT (datetime('now')),
  link_type TEXT NOT NULL DEFAULT 'dispatch',
  PRIMARY KEY (ivra_issue_id, session_id)
);

CREATE INDEX IF NOT EXISTS idx_ivra_issue_opencode_session_repo ON ivra_issue_opencode_session (repository_window_id);
