ALTER TABLE settings ADD COLUMN auto_discard_worktree_changes INTEGER NOT NULL DEFAULT 0;
