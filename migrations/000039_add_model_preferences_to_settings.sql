ALTER TABLE settings ADD COLUMN worker_model TEXT DEFAULT '';
ALTER TABLE settings ADD COLUMN reviewer_model TEXT DEFAULT '';
ALTER TABLE settings ADD COLUMN planner_model TEXT DEFAULT '';
ALTER TABLE settings ADD COLUMN transport_preference TEXT DEFAULT 'auto';
