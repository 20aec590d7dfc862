ALTER TABLE repositories ADD COLUMN vcs_username TEXT;
ALTER TABLE repository_window_tab ADD COLUMN base_branch TEXT;
