ALTER TABLE repository_window_tab ADD COLUMN repository_window_tab_role_id TEXT REFERENCES repository_window_tab_role(id);

-- The flex role.
UPDATE repository_window_tab
SET repository_window_tab_role_id = '01965a00-0000-7000-8000-000000000004'
WHERE is_primary = 0;
