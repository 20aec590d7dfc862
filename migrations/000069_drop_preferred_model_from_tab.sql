ALTER TABLE repository_window_tab DROP COLUMN preferred_model;
