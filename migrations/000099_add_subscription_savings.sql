ALTER TABLE settings ADD COLUMN subscription_savings_multiplier REAL NOT NULL DEFAULT 1.0;
