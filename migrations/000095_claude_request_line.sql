CREATE TABLE IF NOT EXISTS claude_request_line (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  claude_request_id INTEGER NOT NULL REFERENCES claude_request(id) ON DELETE CASCADE,
  line_index INTEGER NOT NULL,
  timestamp TEXT NOT NULL,
  content_types TEXT NOT NULL,
  content_count INTEGER NOT NULL
);
