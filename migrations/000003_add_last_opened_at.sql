ALTER TABLE repositories ADD COLUMN last_opened_at TEXT;
