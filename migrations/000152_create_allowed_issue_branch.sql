-- The branches of issues' pull requests that the user always lets agents change for the issue.
CREATE TABLE allowed_issue_branch (
  repository_window_id TEXT NOT NULL REFERENCES repositories(id) ON DELETE CASCADE,
  tracker TEXT NOT NULL,
  issue_number INTEGER NOT NULL,
  branch TEXT NOT NULL,
  PRIMARY KEY (repository_window_id, tracker, issue_number, branch)
);
