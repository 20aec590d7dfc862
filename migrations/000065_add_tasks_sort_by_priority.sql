ALTER TABLE settings ADD COLUMN tasks_sort_by_priority INTEGER NOT NULL DEFAULT 0;
