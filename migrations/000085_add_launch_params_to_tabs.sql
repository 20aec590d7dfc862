ALTER TABLE repository_window_tab ADD COLUMN launch_params TEXT;
