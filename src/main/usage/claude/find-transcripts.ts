import { access, readdir, readFile } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { defaultProjectsDir, folderNameOf, isSessionId } from '@main/core/environment/claude-paths'
import { asObject, asText } from './transcript-lines'

export interface SubagentTranscript {
  filePath: string
  agentType: string | undefined
  description: string | undefined
}

/** Looks in the folder of `cwd` first, since there may be thousands of others. */
export async function findSessionFile(
  sessionId: string,
  cwd?: string,
  root = defaultProjectsDir(),
): Promise<string | undefined> {
  if (!isSessionId(sessionId)) return undefined
  const folders = await readdir(root).catch(() => [])
  for (const folder of cwd ? [await folderNameOf(cwd), ...folders] : folders) {
    const path = join(root, folder, `${sessionId}.jsonl`)
    if (await exists(path)) return path
  }
  return undefined
}

export async function discoverSubagentFiles(transcript: string): Promise<SubagentTranscript[]> {
  const subagents = join(dirname(transcript), basename(transcript, '.jsonl'), 'subagents')
  const workflows = (await listFolder(join(subagents, 'workflows')))
    .filter((entry) => entry.isDirectory())
    .map(({ name }) => join(subagents, 'workflows', name))

  const found: SubagentTranscript[] = []
  for (const folder of [subagents, ...workflows]) {
    for (const { name } of await listFolder(folder)) {
      if (!name.endsWith('.jsonl') || name === 'journal.jsonl') continue
      const meta = await readJsonObject(join(folder, `${basename(name, '.jsonl')}.meta.json`))
      const filePath = join(folder, name)
      found.push({ filePath, agentType: asText(meta?.agentType), description: asText(meta?.description) })
    }
  }
  return found
}

export function exists(path: string): Promise<boolean> {
  return access(path).then(
    () => true,
    () => false,
  )
}

/** Undefined for a file that is missing, unreadable or no JSON object. */
async function readJsonObject(path: string): Promise<Record<string, unknown> | undefined> {
  try {
    return asObject(JSON.parse(await readFile(path, 'utf8')))
  } catch {
    return undefined
  }
}

async function listFolder(folder: string) {
  return (await exists(folder)) ? readdir(folder, { withFileTypes: true }) : []
}
