ALTER TABLE settings ADD COLUMN terminal_font_family TEXT NOT NULL DEFAULT 'System Default';
ALTER TABLE settings ADD COLUMN terminal_font_size INTEGER NOT NULL DEFAULT 13;
ALTER TABLE settings ADD COLUMN terminal_foreground_color TEXT NOT NULL DEFAULT '#C1C2C5';
