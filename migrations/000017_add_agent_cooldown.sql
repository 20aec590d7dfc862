ALTER TABLE settings ADD COLUMN agent_cooldown_seconds INTEGER NOT NULL DEFAULT 60;
