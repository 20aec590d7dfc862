ALTER TABLE repository_window_tab ADD COLUMN worktree_path TEXT;
