ALTER TABLE settings ADD COLUMN agent_launch_primary TEXT NOT NULL DEFAULT 'pair';
