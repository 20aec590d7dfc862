ALTER TABLE settings ADD COLUMN git_fetch_interval_seconds INTEGER NOT NULL DEFAULT 180;
