ALTER TABLE repositories ADD COLUMN has_ever_created_issue INTEGER NOT NULL DEFAULT 0;
