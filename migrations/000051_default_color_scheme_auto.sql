UPDATE settings SET color_scheme = 'auto' WHERE color_scheme = 'dark';
