import { existsSync, readFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { readProjectFile, writeProjectFile } from '@main/core/files/project-file'
import { type JsonObject, listOf, objectOf } from '@shared/json-object'
import { RECOMMENDED_PERMISSIONS } from '@shared/recommended-permissions'
import { readFileInside } from './file-inside'
import { updateJsonFile, withAll } from './json-file'

export const SERVER = 'havrindel'
const SERVER_RULE = `mcp__${SERVER}__*`
/** Of the recommended rules of earlier versions, these allowed reading every file of the user. */
const FORMER_RULES = ['Glob', 'Grep', 'Read']
export const HOOK_FOLDER = '.claude/hooks/ivra'
const HOOKS = { Notification: 'needs-attention.mjs', PermissionRequest: 'permission-request.mjs' }
const OWN_HOOK = new RegExp(
  `^node "?(?:\\$CLAUDE_PROJECT_DIR"?/|\\./)?(${HOOK_FOLDER.replaceAll('.', '\\.')}/[a-z-]+\\.mjs)"?$`,
)

/** Runs a step on one of a project's files. Undefined when it failed; the failure has been recorded. */
export type TryStep = <T>(step: () => T) => T | undefined

/** Adds Ivra's entries to the files that agents read in a project's root. Returns the files that are up to date. */
export function syncAgentFiles(
  directory: string,
  { resourcesPath, recommendedPermissions }: { resourcesPath: string; recommendedPermissions: boolean },
  tryStep: TryStep,
): string[] {
  const update = (path: string, change: Parameters<typeof updateJsonFile>[2]) =>
    tryStep(() => {
      updateJsonFile(directory, path, change)
      return [path]
    }) ?? []

  const template = readMcpTemplate(resourcesPath)
  const servers = template ? update('.mcp.json', (project) => withServers(project, template)) : []
  // The scripts come before the settings that refer to them.
  const scripts = Object.values(HOOKS).flatMap((script) => {
    const path = `${HOOK_FOLDER}/${script}`
    const copy = () => copyResource(join(resourcesPath, 'ivra', 'hooks', script), directory, path)
    const isThere = existsSync(join(directory, path)) && isShippedHook(directory, path, resourcesPath)
    return isThere || tryStep(copy) ? [path] : []
  })
  const rules = recommendedPermissions ? RECOMMENDED_PERMISSIONS : [SERVER_RULE]
  return [...servers, ...update('.claude/settings.json', (project) => withIvra(project ?? {}, rules)), ...scripts]
}

/** The entries that Ivra adds to a project's `.mcp.json`. */
export function readMcpTemplate(resourcesPath: string): JsonObject | undefined {
  const text = readFileInside(join(resourcesPath, 'ivra', 'templates'), 'mcp.json')
  return text === undefined ? undefined : JSON.parse(text)
}

/** Copies a shipped file into a project; false when it is not shipped. */
export function copyResource(resource: string, directory: string, path: string): boolean {
  if (!existsSync(resource)) return false
  writeProjectFile(directory, path, readFileSync(resource))
  return true
}

/** Whether a hook script in a project is missing or Ivra's. A project's formatter may have changed the committed file. */
export function isShippedHook(root: string, script: string, resourcesPath: string): boolean {
  const withoutFormat = (text: string) => text.replace(/[\s;]+/g, '')
  try {
    const text = readProjectFile(root, script)
    const shipped = readFileSync(join(resourcesPath, 'ivra', 'hooks', basename(script)), 'utf8')
    // In earlier versions, this call followed the comment that is now the second line.
    const former = `${shipped.split('\n')[1]}process.stdin.resume()`
    return text === undefined || [shipped, former].some((own) => withoutFormat(text) === withoutFormat(own))
  } catch {
    return false
  }
}

/** The content of `.mcp.json` or `.claude/settings.json` without the entries that Ivra adds, for comparing. */
export function withoutIvraSettings({ mcpServers, enabledMcpjsonServers, permissions, hooks, ...others }: JsonObject) {
  const { [SERVER]: _server, ...servers } = objectOf(mcpServers)
  const { allow, ...otherPermissions } = objectOf(permissions)
  const ivraRules = [SERVER_RULE, ...RECOMMENDED_PERMISSIONS, ...FORMER_RULES]
  return {
    others,
    servers,
    otherPermissions,
    enabled: listOf(enabledMcpjsonServers).filter((name) => name !== SERVER),
    allow: listOf(allow).filter((rule) => !ivraRules.includes(String(rule))),
    hooks: Object.entries(objectOf(hooks)).flatMap(([event, entries]) =>
      listOf(entries).flatMap((entry) => withoutOwnHooks(entry).map((others) => ({ event, entry: others }))),
    ),
  }
}

/** The script of Ivra's that a hook runs, if it runs nothing else. */
export function ownScriptOf(hook: unknown): string | undefined {
  const { type, command } = objectOf(hook)
  return type === 'command' ? OWN_HOOK.exec(String(command))?.[1] : undefined
}

/** Users add their own hooks to Ivra's entry, too. */
function withoutOwnHooks(entry: unknown): unknown[] {
  const hooks = listOf(objectOf(entry).hooks)
  const others = hooks.filter((hook) => !ownScriptOf(hook))
  if (others.length === hooks.length) return [entry]
  return others.length > 0 ? [{ ...objectOf(entry), hooks: others }] : []
}

function withServers(project: JsonObject | undefined, template: JsonObject): JsonObject {
  if (!project) return template
  return { ...project, mcpServers: { ...objectOf(project.mcpServers), ...objectOf(template.mcpServers) } }
}

function withIvra(settings: JsonObject, rules: string[]): JsonObject {
  const permissions = objectOf(settings.permissions)
  const hooks = objectOf(settings.hooks)
  return {
    ...settings,
    enabledMcpjsonServers: withAll(settings.enabledMcpjsonServers, [SERVER]),
    permissions: { ...permissions, allow: withAll(permissions.allow, rules) },
    hooks: {
      ...hooks,
      // With a matcher the script would run for some kinds of notification only.
      Notification: withHook(hooks.Notification, HOOKS.Notification, ({ matcher, ...entry }) => entry),
      PermissionRequest: withHook(hooks.PermissionRequest, HOOKS.PermissionRequest, (entry) => entry),
    },
  }
}

function withHook(list: unknown, script: string, mend: (entry: JsonObject) => JsonObject): unknown[] {
  const entries = listOf(list)
  if (entries.some((entry) => runsScript(entry, script))) {
    return entries.map((entry) => (runsScript(entry, script) ? mend(objectOf(entry)) : entry))
  }

  const command = `node "$CLAUDE_PROJECT_DIR/.claude/hooks/ivra/${script}"`
  return [...entries, { hooks: [{ type: 'command', command, async: true }] }]
}

function runsScript(entry: unknown, script: string): boolean {
  return listOf(objectOf(entry).hooks).some((hook) => String(objectOf(hook).command).includes(script))
}
