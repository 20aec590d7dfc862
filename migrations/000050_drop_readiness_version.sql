ALTER TABLE settings DROP COLUMN readiness_version;
