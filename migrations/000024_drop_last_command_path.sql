ALTER TABLE repository_window_tab DROP COLUMN last_command_path;
