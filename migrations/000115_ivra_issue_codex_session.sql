CREATE TABLE IF NOT EXISTS ivra_issue_codex_session (
  ivra_issue_id TEXT NOT NULL REFERENCES ivra_issue(id),
  thread_id TEXT NOT NULL REFERENCES codex_session(thread_id),
  repository_window_id TEXT NOT NULL DEFAULT '',
  worktree_path TEXT,
  command TEXT,
  linked_at TEXT NOT NULL DEFAULT (datetime('now')),
  link_type TEXT NOT NULL DEFAULT 'dispatch',
  PRIMARY KEY (ivra_issue_id, thread_id)
);

CREATE INDEX IF NOT EXISTS idx_ivra_issue_codex_session_repo ON ivra_issue_codex_session (repository_window_id);
