ALTER TABLE settings ADD COLUMN worktree_directory TEXT NOT NULL DEFAULT '';
