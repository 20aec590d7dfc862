ALTER TABLE repository_window_tab ADD COLUMN autopilot INTEGER NOT NULL DEFAULT 0;
ALTER TABLE repository_window_tab ADD COLUMN last_command_path TEXT;
