CREATE TABLE local_issue_statuses (
  id TEXT PRIMARY KEY,
  repository_window_id TEXT NOT NULL REFERENCES repositories(id) ON DELETE CASCADE,
  name TEXT NOT NULL,
  state_id TEXT NOT NULL REFERENCES local_issue_states(id) ON DELETE CASCADE,
  sort_order INTEGER NOT NULL DEFAULT 0,
  UNIQUE (repository_window_id, name)
);
