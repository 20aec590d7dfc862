ALTER TABLE repositories ADD COLUMN poll_interval_seconds INTEGER NOT NULL DEFAULT 60;
