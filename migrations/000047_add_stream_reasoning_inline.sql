ALTER TABLE settings ADD COLUMN stream_reasoning_inline INTEGER NOT NULL DEFAULT 0;
