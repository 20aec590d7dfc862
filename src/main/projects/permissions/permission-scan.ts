import { rmSync } from 'node:fs'
import { basename } from 'node:path'
import { readProjectFile, resolveProjectPath, writeProjectFile } from '@main/core/files/project-file'
import { type JsonObject, objectOf } from '@shared/json-object'
import { allowLocally, hasTrackedLocalSettings, LOCAL_SETTINGS, mayAllowForAll } from '../workflow/local-permissions'
import { coversRule } from './covers-rule'

interface PermissionScanResult {
  baseline: string[]
  /** Rules that worktrees have collected and the baseline lacks. */
  candidates: { pattern: string; count: number; worktrees: string[] }[]
  malformed: { original: string; fixed: string; worktree: string }[]
  rejected: { pattern: string; reason: 'absolute path' | 'dangerous command'; worktree: string }[]
}

interface PermissionPruneResult {
  results: { worktree: string; pruned: number; remaining: number; deleted: boolean }[]
  totalPruned: number
  /** Rules of the shared list that the user does not want to allow to all agents. */
  refused: string[]
}

const SHARED_SETTINGS = '.claude/settings.json'

/** A rule for one of these would let an agent run anything. */
const DANGEROUS_COMMANDS = new Set(
  `node python3 ruby perl sh bash curl wget nc xargs find timeout make eval npx tee ln chmod echo cat sed awk
   for while if do done then else fi`.split(/\s+/),
)

/** Proposes the rules that the user has allowed in agents' worktrees for the project's shared list. Changes nothing. */
export function scanPermissions(root: string, worktrees: string[]): PermissionScanResult {
  const result: PermissionScanResult = { baseline: readBaseline(root), candidates: [], malformed: [], rejected: [] }
  for (const { name: worktree, rules } of readLocalLists(worktrees)) {
    for (const rule of rules) {
      const reason = reasonToReject(rule)
      if (reason) result.rejected.push({ pattern: rule, reason, worktree })
      if (reason || !rule || result.baseline.includes(rule)) continue

      const fixed = fixPermissionPattern(rule)
      if (fixed !== rule) result.malformed.push({ original: rule, fixed, worktree })
      const known = result.candidates.find(({ pattern }) => pattern === fixed)
      if (known)
        Object.assign(known, { count: known.count + 1, worktrees: [...new Set([...known.worktrees, worktree])] })
      else result.candidates.push({ pattern: fixed, count: 1, worktrees: [worktree] })
    }
  }
  return result
}

/**
 * Removes from the worktrees' own lists what the shared list covers. Claude Code may ignore the shared list, so its rules
 * first go into the project's local settings, which hold for all agents. The user decides on them: some may have come with
 * a pull.
 */
export async function prunePermissions(
  root: string,
  allWorktrees: string[],
  mayAllAgentsUse: (rules: string[]) => Promise<boolean>,
): Promise<PermissionPruneResult> {
  const baseline = readBaseline(root).filter((rule) => !reasonToReject(rule))
  if (!(await mayAllowForAll(root))) {
    throw new Error(
      `${LOCAL_SETTINGS} cannot take rules for all agents: git tracks it, or it is a link or no valid JSON`,
    )
  }
  const isSkipped = await Promise.all(allWorktrees.map((path) => hasTrackedLocalSettings(path).catch(() => true)))
  const worktrees = allWorktrees.filter((_, index) => !isSkipped[index])
  const rulesIn = (directories: string[]) => readLocalLists(directories).flatMap(({ rules }) => rules)

  const [before, collected] = [rulesIn([root]), rulesIn(worktrees)]
  const asked = baseline.filter((rule) => !covers(before, rule) && collected.some((one) => covers([rule], one)))
  const isAllowed = asked.length > 0 && (await mayAllAgentsUse(asked))
  if (isAllowed) await allowLocally(root, asked)

  // Read again: the user may have allowed another rule meanwhile.
  const after = rulesIn([root])
  const shared = baseline.filter((rule) => covers(after, rule))
  const results = readLocalLists(worktrees).flatMap(({ path, name, settings, rules }) => {
    const kept = rules.filter((rule) => !covers(shared, rule))
    if (kept.length === rules.length) return []
    const deleted = writeRules(path, settings, kept) === 'deleted'
    return { worktree: name, pruned: rules.length - kept.length, remaining: kept.length, deleted }
  })
  return { results, totalPruned: results.reduce((sum, { pruned }) => sum + pruned, 0), refused: isAllowed ? [] : asked }
}

const covers = (rules: string[], other: string) =>
  rules.some((rule) => coversRule(rule, other) || coversRule(rule, fixPermissionPattern(other)))

function reasonToReject(rule: string) {
  if (rule.includes('(/')) return 'absolute path'
  const isAnything = /^(Bash|Write|Edit)(\(\**\))?$/.test(rule)
  const command = /^Bash\((\w+)[\s:)]/.exec(rule)?.[1] ?? ''
  return isAnything || DANGEROUS_COMMANDS.has(command) ? 'dangerous command' : undefined
}

/** Gives a shell rule's wildcard its current form, " *". In other rules "*" is part of a name or a path pattern. */
function fixPermissionPattern(rule: string): string {
  return rule.startsWith('Bash(') ? rule.replace(/(\S)\*/g, '$1 *').replace(/:\s?\*/g, ' *') : rule
}

function readBaseline(root: string): string[] {
  const settings = readSettings(root, SHARED_SETTINGS)
  if (!settings) throw new Error(`Cannot find ${SHARED_SETTINGS}`)
  return rulesOf(settings)
}

/** Leaves out the worktrees whose file is missing or cannot be read. */
function readLocalLists(worktrees: string[]) {
  return worktrees.flatMap((path) => {
    try {
      const settings = readSettings(path, LOCAL_SETTINGS)
      return settings ? [{ path, name: basename(path), settings, rules: rulesOf(settings) }] : []
    } catch {
      return []
    }
  })
}

function readSettings(directory: string, file: string): JsonObject | undefined {
  const text = readProjectFile(directory, file)
  try {
    return text === undefined ? undefined : objectOf(JSON.parse(text))
  } catch (error) {
    throw new Error(`${file} in ${directory} is not valid JSON`, { cause: error })
  }
}

function rulesOf(settings: JsonObject): string[] {
  const { allow } = objectOf(settings.permissions)
  return Array.isArray(allow) ? allow.filter((rule) => typeof rule === 'string') : []
}

/** Keeps the file's other keys, and deletes a file that would be empty. */
function writeRules(directory: string, settings: JsonObject, rules: string[]): 'written' | 'deleted' {
  const permissions = { ...objectOf(settings.permissions), allow: rules.length > 0 ? rules : undefined }
  const isEmpty = (value: object) => JSON.stringify(value) === '{}'
  const changed = { ...settings, permissions: isEmpty(permissions) ? undefined : permissions }
  if (isEmpty(changed)) {
    rmSync(resolveProjectPath(directory, LOCAL_SETTINGS))
    return 'deleted'
  }
  writeProjectFile(directory, LOCAL_SETTINGS, `${JSON.stringify(changed, null, 2)}\n`)
  return 'written'
}
