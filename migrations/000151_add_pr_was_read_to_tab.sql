-- Set while the tab's pull request is one that its agent has only looked at.
ALTER TABLE repository_window_tab ADD COLUMN pr_was_read INTEGER NOT NULL DEFAULT 0;

-- Earlier versions did not tell them apart. Most of those that Ivra has opened are stored with their issue.
UPDATE repository_window_tab SET pr_was_read = 1
WHERE pr_number IS NOT NULL AND NOT EXISTS (
  SELECT 1 FROM issue_pull_request AS opened
  WHERE opened.repository_window_id = repository_window_tab.repository_window_id
    AND opened.pr_number = repository_window_tab.pr_number
);
