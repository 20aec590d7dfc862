/** What agents may do without asking, for users who accept the whole set. */
export const RECOMMENDED_PERMISSIONS = [
  'Bash(git *)',
  'Bash(GIT_COMMITTER_NAME=* git:*)',
  'Bash(GIT_TERMINAL_PROMPT=0 git:*)',
  'Bash(npm *)',
  'Bash(ls:*)',
  'Bash(tree:*)',
  'Bash(jq:*)',
  'Glob(./**)',
  'Grep(./**)',
  'Read(./**)',
  'WebSearch',
  'mcp__havrindel__*',
]
