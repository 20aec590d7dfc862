CREATE TABLE local_issue_states (
  id TEXT PRIMARY KEY,
  repository_window_id TEXT NOT NULL REFERENCES repositories(id) ON DELETE CASCADE,
  name TEXT NOT NULL,
  UNIQUE (repository_window_id, name)
);
