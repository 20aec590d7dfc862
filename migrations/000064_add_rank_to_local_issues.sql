ALTER TABLE local_issues ADD COLUMN rank REAL;

UPDATE local_issues SET rank = number * 1024.0;
