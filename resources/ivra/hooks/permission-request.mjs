// Claude Code runs this before it asks for a permission. Without output it asks as it would without a hook.
process.stdin.resume()
