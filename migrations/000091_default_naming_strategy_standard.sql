UPDATE settings SET persistent_tab_naming_strategy = 'standard' WHERE persistent_tab_naming_strategy = 'nerdy';
