// Claude Code runs this when it wants the user's attention. Ivra learns of that from the session itself.
process.stdin.resume()
