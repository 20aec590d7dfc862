import { randomUUID } from 'node:crypto'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { resolveProjectPath, writeProjectFile } from '@main/core/files/project-file'
import { ignoreScratchFolder } from '@main/projects/workflow'
import type { MessageWithImages } from '@shared/terminals'

const EXTENSIONS: Record<string, string | undefined> = { 'image/png': 'png', 'image/gif': 'gif' }

const scratchFolderOf = (tabId: string) => join('.ivra', 'scratch', tabId)

/** A terminal takes no pictures, so they are saved for Claude Code to read. Returns their paths. */
export function savePastedImages(cwd: string, tabId: string, images: MessageWithImages['images']): string[] {
  if (images.length > 0) ignoreScratchFolder(cwd)
  return images.map(({ mimeType, base64 }) => {
    const path = join(scratchFolderOf(tabId), `${randomUUID()}.${EXTENSIONS[mimeType] ?? 'jpg'}`)
    writeProjectFile(cwd, path, Buffer.from(base64, 'base64'))
    return join(cwd, path)
  })
}

export function mentionImages(paths: string[], text: string): string {
  const mentions = paths.map((path) => (/\s/.test(path) ? `@"${path}"` : `@${path}`))
  return [...mentions, text.trim() || 'Describe this image.'].join(' ')
}

export async function removePastedImages(cwd: string, tabId: string): Promise<void> {
  await rm(resolveProjectPath(cwd, scratchFolderOf(tabId), 'folder'), { recursive: true, force: true })
}
