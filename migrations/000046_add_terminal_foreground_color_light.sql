ALTER TABLE settings ADD COLUMN terminal_foreground_color_light TEXT NOT NULL DEFAULT '#1a1b1e';
