ALTER TABLE claude_session ADD COLUMN last_ingested_at TEXT;
ALTER TABLE claude_session ADD COLUMN ingestion_duration INTEGER;
