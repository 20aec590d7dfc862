ALTER TABLE repository_window_tab ADD COLUMN pr_view_shown INTEGER NOT NULL DEFAULT 0;
