import { join } from 'node:path'
import { encodeCwdForProjects, isSessionId } from '@main/core/environment/claude-paths'
import { resolveProjectPath } from '@main/core/files/project-file'
import type { SandboxContext } from '../isolation'

/**
 * The host path of a sandboxed Claude session's transcript. The agent can write into the data directory, so this throws
 * when the transcript, or the backup that a repair writes beside it, is a link to another file of the host.
 */
export function sandboxTranscriptPathOf({ dataDirectory, directory }: SandboxContext, sessionId: string): string {
  if (!isSessionId(sessionId)) throw new Error(`Invalid session id: ${sessionId}`)
  const transcript = join('claude-transcripts', encodeCwdForProjects(directory), `${sessionId}.jsonl`)
  const path = resolveProjectPath(dataDirectory, transcript)
  resolveProjectPath(dataDirectory, `${path}.bak`)
  return path
}
