-- Their sub-tabs go with them.
DELETE FROM repository_window_tab WHERE type = 'DASHBOARD';

ALTER TABLE repository_window_tab DROP COLUMN is_primary;
