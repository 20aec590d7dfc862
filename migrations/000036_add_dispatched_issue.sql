ALTER TABLE repository_window_tab ADD COLUMN dispatched_issue_number TEXT DEFAULT '';
ALTER TABLE repository_window_tab ADD COLUMN dispatched_issue_title TEXT DEFAULT '';
