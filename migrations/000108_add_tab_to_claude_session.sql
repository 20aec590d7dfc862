ALTER TABLE claude_session ADD COLUMN repository_window_tab_id TEXT;
ALTER TABLE claude_session ADD COLUMN tab_title TEXT;
