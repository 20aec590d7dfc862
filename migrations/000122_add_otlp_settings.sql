ALTER TABLE settings ADD COLUMN otlp_endpoint TEXT NOT NULL DEFAULT '';
ALTER TABLE settings ADD COLUMN otlp_username TEXT NOT NULL DEFAULT '';
ALTER TABLE settings ADD COLUMN otlp_push_interval_seconds INTEGER NOT NULL DEFAULT 15;
