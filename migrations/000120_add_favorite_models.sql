ALTER TABLE settings ADD COLUMN favorite_models TEXT NOT NULL DEFAULT '[]';
