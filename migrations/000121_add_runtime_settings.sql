ALTER TABLE settings ADD COLUMN bridge_http_port INTEGER NOT NULL DEFAULT 19275;
ALTER TABLE settings ADD COLUMN bridge_http_token TEXT NOT NULL DEFAULT '';
ALTER TABLE settings ADD COLUMN bridge_http_enabled INTEGER NOT NULL DEFAULT 0;

ALTER TABLE repositories ADD COLUMN runtime_target INTEGER NOT NULL DEFAULT 1;
ALTER TABLE repositories ADD COLUMN docker_context TEXT NOT NULL DEFAULT '';
ALTER TABLE repositories ADD COLUMN container_shutdown_behavior INTEGER NOT NULL DEFAULT 1;
ALTER TABLE repositories ADD COLUMN container_idle_timeout_minutes INTEGER NOT NULL DEFAULT 30;
