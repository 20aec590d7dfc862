UPDATE settings SET use_claude_sdk = 1;
