CREATE TABLE local_agent_launch_decision (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  input TEXT NOT NULL,
  decision TEXT NOT NULL,
  timestamp TEXT NOT NULL DEFAULT (datetime('now')),
  was_primary INTEGER NOT NULL,
  session_id TEXT NOT NULL,
  project_id TEXT NOT NULL
);
