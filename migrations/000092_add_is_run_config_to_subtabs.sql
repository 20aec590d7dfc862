ALTER TABLE repository_window_subtab ADD COLUMN is_run_config INTEGER NOT NULL DEFAULT 0;
