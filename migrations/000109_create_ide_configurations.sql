CREATE TABLE ide_configurations (
  id TEXT PRIMARY KEY,
  name TEXT NOT NULL,
  command TEXT NOT NULL,
  is_default INTEGER NOT NULL DEFAULT 0,
  sort_order INTEGER NOT NULL DEFAULT 0,
  is_active INTEGER NOT NULL DEFAULT 0
);

INSERT INTO ide_configurations (id, name, command, is_default, sort_order, is_active) VALUES
  ('01000000-0000-7000-8000-000000000000', 'VS Code', 'code {path}', 1, 0, 1),
  ('01000000-0000-7000-8000-000000000001', 'Cursor', 'cursor {path}', 0, 1, 1),
  ('01000000-0000-7000-8000-000000000002', 'Zed', 'zed {path}', 0, 2, 1),
  ('01000000-0000-7000-8000-000000000003', 'Windsurf', 'surf {path}', 0, 3, 1),
  ('01000000-0000-7000-8000-000000000004', 'Sublime Text', 'subl {path}', 0, 4, 0),
  ('01000000-0000-7000-8000-000000000005', 'IntelliJ IDEA', 'idea {path}', 0, 5, 1),
  ('01000000-0000-7000-8000-000000000006', 'WebStorm', 'webstorm {path}', 0, 6, 0),
  ('01000000-0000-7000-8000-000000000007', 'PyCharm', 'pycharm {path}', 0, 7, 0),
  ('01000000-0000-7000-8000-000000000008', 'GoLand', 'goland {path}', 0, 8, 0),
  ('01000000-0000-7000-8000-000000000009', 'CLion', 'clion {path}', 0, 9, 0),
  ('01000000-0000-7000-8000-00000000000a', 'Rider', 'rider {path}', 0, 10, 0),
  ('01000000-0000-7000-8000-00000000000b', 'RubyMine', 'rubymine {path}', 0, 11, 0),
  ('01000000-0000-7000-8000-00000000000c', 'PHPStorm', 'phpstorm {path}', 0, 12, 0),
  ('01000000-0000-7000-8000-00000000000d', 'VS Code Insiders', 'code-insiders {path}', 0, 13, 0);

-- The editor chosen so far becomes the default.
UPDATE ide_configurations
SET is_default = 1, is_active = 1
WHERE id = (
  SELECT ide.id
  FROM ide_configurations AS ide
  JOIN (SELECT editor_command FROM settings LIMIT 1) AS chosen ON ide.command LIKE chosen.editor_command || ' %'
  WHERE chosen.editor_command <> ''
  ORDER BY ide.sort_order
  LIMIT 1
);

UPDATE ide_configurations
SET is_default = 0
WHERE id = '01000000-0000-7000-8000-000000000000'
  AND EXISTS (SELECT 1 FROM ide_configurations WHERE is_default = 1 AND id <> '01000000-0000-7000-8000-000000000000');
