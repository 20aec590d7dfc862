UPDATE repository_window_tab SET type = 'DASHBOARD' WHERE is_primary = 1;

-- A window that already has a tab of that name keeps both names, since they must differ.
UPDATE OR IGNORE repository_window_tab SET name = 'Home' WHERE is_primary = 1;
