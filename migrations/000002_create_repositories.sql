CREATE TABLE repositories (
  id TEXT PRIMARY KEY,
  name TEXT NOT NULL,
  directory_path TEXT NOT NULL UNIQUE,
  is_open INTEGER NOT NULL DEFAULT 0,
  window_width INTEGER,
  window_height INTEGER,
  window_x INTEGER,
  window_y INTEGER,
  created_at TEXT NOT NULL DEFAULT (datetime('now'))
);
