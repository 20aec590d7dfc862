ALTER TABLE repository_window_tab ADD COLUMN last_status_update TEXT;
