ALTER TABLE settings DROP COLUMN agent_cooldown_seconds;
