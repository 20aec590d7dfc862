CREATE TABLE local_issue_links (
  repository_window_id TEXT NOT NULL REFERENCES repositories(id) ON DELETE CASCADE,
  outward_number INTEGER NOT NULL,
  inward_number INTEGER NOT NULL,
  PRIMARY KEY (repository_window_id, outward_number, inward_number)
);
