import { readProjectFile } from '@main/core/files/project-file'
import { hasTrackedLocalSettings, LOCAL_SETTINGS } from '@main/projects/workflow'
import { toMovedRule } from '../claude/allow-rules'

/**
 * Reads the allow rules in the local Claude settings of these host directories, which an isolated agent cannot see.
 * A tracked file is skipped: it came with the repository, not from the user.
 */
export async function readLocalAllowRules(directories: string[]): Promise<string[]> {
  const lists = await Promise.all(directories.map((directory) => rulesOf(directory).catch(() => [])))
  return [...new Set(lists.flat())]
}

async function rulesOf(directory: string): Promise<string[]> {
  const text = readProjectFile(directory, LOCAL_SETTINGS)
  if (!text || (await hasTrackedLocalSettings(directory))) return []
  const rules: unknown = JSON.parse(text).permissions?.allow
  return Array.isArray(rules) ? rules.filter((rule) => typeof rule === 'string').map(toMovedRule) : []
}
