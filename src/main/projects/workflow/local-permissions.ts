import { realpathSync } from 'node:fs'
import { join } from 'node:path'
import { pathExistsNow } from '@main/core/files/path-exists'
import { readProjectFile, resolveProjectPath } from '@main/core/files/project-file'
import { git } from '@main/core/git/git'
import { listOf, objectOf } from '@shared/json-object'
import { RECOMMENDED_PERMISSIONS } from '@shared/recommended-permissions'
import { excludeFromGit } from '../git/exclude-from-git'
import { readJsonFile, updateJsonFile, withAll } from './json-file'

export const LOCAL_SETTINGS = '.claude/settings.local.json'

/**
 * Claude Code ignores the allow rules in `.claude/settings.json` until the user has trusted the folder in its own dialog,
 * but honours the project's local settings, in every worktree too. Only for when the user has accepted the rules.
 */
export async function allowLocally(directory: string, rules: string[]): Promise<void> {
  await excludeFromGit(directory, `/${LOCAL_SETTINGS}`)
  updateJsonFile(directory, LOCAL_SETTINGS, (settings = {}) => {
    const permissions = objectOf(settings.permissions)
    return { ...settings, permissions: { ...permissions, allow: withAll(permissions.allow, rules) } }
  })
}

/**
 * Whether the project's local settings can take rules for all agents. Rules in a tracked file would reach colleagues with
 * the next commit, and a file that cannot be read is left alone.
 */
export async function mayAllowForAll(directory: string): Promise<boolean> {
  try {
    if (!(await pathExistsNow(directory)) || (await hasTrackedLocalSettings(directory))) return false
    readJsonFile(directory, LOCAL_SETTINGS)
    // Behind a link such as `.claude` -> `.agents`, git may track the file, or would list it as a new one.
    return resolveProjectPath(directory, LOCAL_SETTINGS) === join(realpathSync.native(directory), LOCAL_SETTINGS)
  } catch {
    return false
  }
}

/**
 * Earlier versions recommended "Read", "Glob" and "Grep", with which agents read every file of the user. These are narrowed
 * only in a list that has the whole set: a single one may be the user's own. A tracked file is left alone, because git
 * might refuse to switch branches then.
 */
export async function narrowFormerRules(directory: string): Promise<void> {
  if (readProjectFile(directory, LOCAL_SETTINGS) === undefined || (await hasTrackedLocalSettings(directory))) return
  const current = new Map<unknown, string>(RECOMMENDED_PERMISSIONS.map((rule) => [rule.replace('(./**)', ''), rule]))
  updateJsonFile(directory, LOCAL_SETTINGS, (settings = {}) => {
    const permissions = objectOf(settings.permissions)
    const rules = listOf(permissions.allow)
    if (![...current.keys()].every((rule) => rules.includes(rule))) return settings
    const allow = [...new Set(rules.map((rule) => current.get(rule) ?? rule))]
    return { ...settings, permissions: { ...permissions, allow } }
  })
}

/** Tracked local settings came with a commit, perhaps an agent's, so their rules are not the user's grants. */
export async function hasTrackedLocalSettings(directory: string): Promise<boolean> {
  return (await git(directory, ['ls-files', '--', `:(icase)${LOCAL_SETTINGS}`])).stdout !== ''
}
