ALTER TABLE repositories ADD COLUMN activity_sidebar_visible INTEGER NOT NULL DEFAULT 0;
