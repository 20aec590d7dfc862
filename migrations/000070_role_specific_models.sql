ALTER TABLE settings RENAME COLUMN planner_model TO ephemeral_model;
ALTER TABLE settings ADD COLUMN human_review_model TEXT DEFAULT '';
ALTER TABLE settings DROP COLUMN transport_preference;
