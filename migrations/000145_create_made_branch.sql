-- The branches that Ivra has created, each for a worktree.
CREATE TABLE made_branch (
  repository_window_id TEXT NOT NULL REFERENCES repositories(id) ON DELETE CASCADE,
  name TEXT NOT NULL,
  worktree_path TEXT NOT NULL,
  PRIMARY KEY (repository_window_id, name)
);

-- Earlier versions kept no record. The time and random part in the name of a tab's own branch leave no doubt.
INSERT OR IGNORE INTO made_branch (repository_window_id, name, worktree_path)
SELECT repository_window_id, base_branch, worktree_path FROM repository_window_tab
WHERE worktree_path <> ''
  AND base_branch GLOB '*/ivra-[0-9][0-9][0-9][0-9][0-9][0-9][0-9][0-9][0-9][0-9][0-9][0-9][0-9][0-9]-??????';
