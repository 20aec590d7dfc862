CREATE TABLE IF NOT EXISTS ivra_issue_claude_session (
  ivra_issue_id TEXT NOT NULL REFERENCES ivra_issue(id),
  session_id TEXT NOT NULL REFERENCES claude_session(session_id),
  repository_window_id TEXT NOT NULL,
  worktree_path TEXT,
  command TEXT,
  linked_at TEXT NOT NULL DEFAULT (datetime('now')),
  link_type TEXT NOT NULL DEFAULT 'dispatch',
  PRIMARY KEY (ivra_issue_id, session_id)
);

CREATE INDEX IF NOT EXISTS idx_ivra_issue_claude_session_repo ON ivra_issue_claude_session (repository_window_id);

ALTER TABLE repository_window_tab ADD COLUMN dispatched_issue_uri TEXT;
