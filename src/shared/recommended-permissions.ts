/** Permission rules that the user can accept as one set. Agents then run these commands without asking. */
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
