ALTER TABLE settings ADD COLUMN auto_start_human_reviews INTEGER NOT NULL DEFAULT 0;
