-- They can hold many pictures, which every read or change of the tab's row would take along.
CREATE TABLE unfinished_messages (
  repository_window_tab_id TEXT PRIMARY KEY REFERENCES repository_window_tab(id) ON DELETE CASCADE,
  messages TEXT NOT NULL
);
INSERT INTO unfinished_messages
  SELECT id, unfinished_messages FROM repository_window_tab WHERE unfinished_messages IS NOT NULL;
ALTER TABLE repository_window_tab DROP COLUMN unfinished_messages;
