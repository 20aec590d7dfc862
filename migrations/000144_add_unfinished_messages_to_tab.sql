ALTER TABLE repository_window_tab ADD COLUMN unfinished_messages TEXT;
