UPDATE repositories SET container_shutdown_behavior = 1 WHERE container_shutdown_behavior = 2;

ALTER TABLE repositories DROP COLUMN container_idle_timeout_minutes;
