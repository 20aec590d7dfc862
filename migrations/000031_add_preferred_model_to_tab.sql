ALTER TABLE repository_window_tab ADD COLUMN preferred_model TEXT;
