ALTER TABLE settings ADD COLUMN tasks_view_mode TEXT NOT NULL DEFAULT 'board';
