ALTER TABLE settings ADD COLUMN slack_channel TEXT;
ALTER TABLE settings ADD COLUMN slack_human_name TEXT;
