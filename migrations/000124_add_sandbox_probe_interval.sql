ALTER TABLE settings ADD COLUMN sandbox_health_probe_interval_ms INTEGER NOT NULL DEFAULT 30000;
