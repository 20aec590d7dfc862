ALTER TABLE claude_session ADD COLUMN repository_window_id TEXT NOT NULL DEFAULT '';
