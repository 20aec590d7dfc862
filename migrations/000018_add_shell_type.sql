ALTER TABLE repository_window_tab ADD COLUMN shell_type TEXT NOT NULL DEFAULT 'TERMINAL';

UPDATE repository_window_tab SET type = 'WORKTREE' WHERE type = 'TERMINAL';

-- Every role but admin worked with Claude.
UPDATE repository_window_tab
SET shell_type = 'CLAUDE'
WHERE type = 'WORKTREE'
  AND shell_type = 'TERMINAL'
  AND repository_window_tab_role_id IS NOT NULL
  AND repository_window_tab_role_id <> '01965a00-0000-7000-8000-000000000005';
