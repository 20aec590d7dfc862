ALTER TABLE settings ADD COLUMN desktop_notifications INTEGER NOT NULL DEFAULT 1;
