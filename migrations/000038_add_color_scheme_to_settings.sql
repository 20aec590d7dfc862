ALTER TABLE settings ADD COLUMN color_scheme TEXT DEFAULT 'dark';
