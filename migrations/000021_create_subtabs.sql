CREATE TABLE repository_window_subtab (
  id TEXT PRIMARY KEY,
  repository_window_tab_id TEXT NOT NULL REFERENCES repository_window_tab(id) ON DELETE CASCADE,
  name TEXT NOT NULL,
  type TEXT NOT NULL DEFAULT 'TERMINAL',
  sort_order INTEGER NOT NULL DEFAULT 0,
  created_at TEXT NOT NULL DEFAULT (datetime('now')),
  UNIQUE (repository_window_tab_id, name)
);
