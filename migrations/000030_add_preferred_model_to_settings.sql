ALTER TABLE settings ADD COLUMN preferred_model TEXT;
