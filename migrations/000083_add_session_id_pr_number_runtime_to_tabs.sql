ALTER TABLE repository_window_tab ADD COLUMN session_id TEXT;
ALTER TABLE repository_window_tab ADD COLUMN pr_number INTEGER;
ALTER TABLE repository_window_tab ADD COLUMN runtime TEXT;
