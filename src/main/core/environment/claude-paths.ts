import { existsSync } from 'node:fs'
import { readdir, realpath } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join, sep } from 'node:path'

const MAX_NAME_LENGTH = 200

/** The root of Claude Code's transcripts. */
export function defaultProjectsDir(): string {
  return join(configDirectory(), 'projects')
}

/** The folder in which each running Claude Code keeps a record of its session. */
export function defaultSessionsDir(): string {
  return join(configDirectory(), 'sessions')
}

/** The user's own settings and state. */
export function claudeSettingsFiles(): string[] {
  return [join(configDirectory(), 'settings.json'), join(process.env.CLAUDE_CONFIG_DIR || homedir(), '.claude.json')]
}

/**
 * The folders of the skills that the user has installed for all projects, also with plug-ins. Skills are often links into
 * another folder, which is listed too.
 */
export async function claudeSkillFolders(): Promise<string[]> {
  const own = join(configDirectory(), 'skills')
  const folders = [own, join(configDirectory(), 'plugins', 'cache')]
  const entries = (await readdir(own).catch(() => [])).map((name) => join(own, name))
  // A link to the home folder, say, is no skill.
  const skills = entries.filter((path) => existsSync(join(path, 'SKILL.md')))
  const targets = await Promise.all([...folders, ...skills].map((path) => realpath(path).catch(() => path)))
  const all = [...new Set([...folders, ...targets])]
  return all.filter((path) => !all.some((other) => path.startsWith(other + sep)))
}

/** Session ids come from pages and become file names. */
export function isSessionId(text: string): boolean {
  return /^[\w-]+$/.test(text)
}

/** The name that Claude Code gives the transcript folder of a directory; `realPath` has no symbolic links. */
export function encodeCwdForProjects(realPath: string): string {
  const name = realPath.replace(/[^a-zA-Z0-9]/g, '-')
  if (name.length <= MAX_NAME_LENGTH) return name
  let hash = 0
  for (let index = 0; index < realPath.length; index++) hash = (Math.imul(hash, 31) + realPath.charCodeAt(index)) | 0
  return `${name.slice(0, MAX_NAME_LENGTH)}-${Math.abs(hash).toString(36)}`
}

/** The folder of Claude Code's memory files for a directory. */
export async function memoryDirectoryOf(cwd: string): Promise<string> {
  return join(defaultProjectsDir(), await folderNameOf(cwd), 'memory')
}

/** The path of a session's transcript, whether or not the file exists. */
export async function transcriptPathOf(cwd: string, sessionId: string): Promise<string> {
  if (!isSessionId(sessionId)) throw new Error(`Invalid session id: ${sessionId}`)
  const root = defaultProjectsDir()
  const pathIn = (folder: string) => join(root, folder, `${sessionId}.jsonl`)
  const name = await folderNameOf(cwd)
  if (name.length <= MAX_NAME_LENGTH) return pathIn(name)

  // The hash at the end of a shortened name differs between versions of Claude Code.
  const folders = await readdir(root).catch(() => [])
  const start = name.slice(0, MAX_NAME_LENGTH)
  return pathIn(folders.find((folder) => folder.startsWith(start) && existsSync(pathIn(folder))) ?? name)
}

/** Finds a session's transcript without knowing the session's directory. */
export async function findTranscript(sessionId: string): Promise<string | undefined> {
  if (!isSessionId(sessionId)) return undefined
  const root = defaultProjectsDir()
  const folders = await readdir(root).catch(() => [])
  return folders.map((folder) => join(root, folder, `${sessionId}.jsonl`)).find(existsSync)
}

/** The folder of the user's own settings, skills and commands. */
export function configDirectory(): string {
  return process.env.CLAUDE_CONFIG_DIR || join(homedir(), '.claude')
}

/** The name of a directory's transcript folder. */
export async function folderNameOf(cwd: string): Promise<string> {
  return encodeCwdForProjects(await realpath(cwd).catch(() => cwd))
}
