CREATE TABLE settings (
  id TEXT PRIMARY KEY,
  next_tab_bindings TEXT NOT NULL DEFAULT '[]',
  prev_tab_bindings TEXT NOT NULL DEFAULT '[]',
  created_at TEXT NOT NULL DEFAULT (datetime('now')),
  updated_at TEXT NOT NULL DEFAULT (datetime('now'))
);
