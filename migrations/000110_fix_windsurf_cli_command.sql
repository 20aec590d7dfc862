UPDATE ide_configurations
SET command = 'surf {path}'
WHERE id = '01000000-0000-7000-8000-000000000003' AND command = 'windsurf {path}';
