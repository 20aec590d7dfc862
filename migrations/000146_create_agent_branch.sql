-- The branches that agents change without asking the user: those that Ivra or its agents have made.
CREATE TABLE agent_branch (
  repository_window_id TEXT NOT NULL REFERENCES repositories(id) ON DELETE CASCADE,
  name TEXT NOT NULL,
  PRIMARY KEY (repository_window_id, name)
);

-- Earlier versions stored no others than the branches of the pull requests that they opened. One with pull requests for
-- several issues stays, such as "develop" with its releases.
INSERT INTO agent_branch SELECT repository_window_id, head_branch FROM issue_pull_request
GROUP BY repository_window_id, head_branch HAVING COUNT(DISTINCT issue_number) = 1;
