UPDATE settings
SET preferred_model = '{"provider":"anthropic","model":"' || preferred_model || '"}'
WHERE preferred_model <> '' AND preferred_model NOT LIKE '{%';

UPDATE repository_window_tab
SET preferred_model = '{"provider":"anthropic","model":"' || preferred_model || '"}'
WHERE preferred_model <> '' AND preferred_model NOT LIKE '{%';
