ALTER TABLE settings ADD COLUMN usage_date_preset TEXT NOT NULL DEFAULT '7d';
ALTER TABLE settings ADD COLUMN usage_date_min TEXT NOT NULL DEFAULT '';
ALTER TABLE settings ADD COLUMN usage_date_max TEXT NOT NULL DEFAULT '';
