import { readProjectFile, writeProjectFile } from '@main/core/files/project-file'
import { LOCAL_SETTINGS } from '@main/projects/workflow'

/** Adds a rule to what Claude Code allows in this worktree without asking. Fails on a file that is no valid JSON. */
export function writeLocalPermission(worktreePath: string, rule: string): void {
  const settings = JSON.parse(readProjectFile(worktreePath, LOCAL_SETTINGS) ?? '{}')
  const allowed: unknown[] = Array.isArray(settings.permissions?.allow) ? settings.permissions.allow : []
  if (allowed.includes(rule)) return
  const permissions = { ...settings.permissions, allow: [...allowed, rule] }
  writeProjectFile(worktreePath, LOCAL_SETTINGS, `${JSON.stringify({ ...settings, permissions }, null, 2)}\n`)
}
