ALTER TABLE repository_window_tab DROP COLUMN autopilot;
ALTER TABLE repositories DROP COLUMN autopilot_resume;
