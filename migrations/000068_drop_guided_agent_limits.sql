-- Tables that refer to this one keep their rows, because the keys are off while this runs.
CREATE TABLE repositories_new (
  id TEXT PRIMARY KEY,
  name TEXT NOT NULL,
  directory_path TEXT NOT NULL UNIQUE,
  is_open INTEGER NOT NULL DEFAULT 0,
  window_width INTEGER,
  window_height INTEGER,
  window_x INTEGER,
  window_y INTEGER,
  created_at TEXT NOT NULL DEFAULT (datetime('now')),
  last_opened_at TEXT,
  vcs_username TEXT,
  poll_interval_seconds INTEGER NOT NULL DEFAULT 60,
  continuous_work INTEGER NOT NULL DEFAULT 0,
  worker_queue_expanded INTEGER NOT NULL DEFAULT 0,
  reviewer_queue_expanded INTEGER NOT NULL DEFAULT 0,
  activity_sidebar_visible INTEGER NOT NULL DEFAULT 0
);

INSERT INTO repositories_new (
  id, name, directory_path, is_open, window_width, window_height, window_x, window_y, created_at,
  last_opened_at, vcs_username, poll_interval_seconds, continuous_work, worker_queue_expanded,
  reviewer_queue_expanded, activity_sidebar_visible
)
SELECT
  id, name, directory_path, is_open, window_width, window_height, window_x, window_y, created_at,
  last_opened_at, vcs_username, poll_interval_seconds, continuous_work, worker_queue_expanded,
  reviewer_queue_expanded, activity_sidebar_visible
FROM repositories;

DROP TABLE repositories;
ALTER TABLE repositories_new RENAME TO repositories;
