-- `host` and `tracker` are needed because their numbers mean nothing without them.
CREATE TABLE issue_pull_request (
  repository_window_id TEXT NOT NULL REFERENCES repositories(id) ON DELETE CASCADE,
  host TEXT NOT NULL,
  pr_number INTEGER NOT NULL,
  head_branch TEXT NOT NULL,
  tracker TEXT NOT NULL,
  issue_number INTEGER NOT NULL,
  PRIMARY KEY (repository_window_id, host, pr_number)
);

-- Earlier versions kept the issue of a local pull request in its row, without the tracker. That column is no longer used.
INSERT INTO issue_pull_request (repository_window_id, host, pr_number, head_branch, tracker, issue_number)
SELECT repository_window_id, 'local', number, head_branch, '', issue_number
FROM local_pull_requests WHERE issue_number IS NOT NULL;
