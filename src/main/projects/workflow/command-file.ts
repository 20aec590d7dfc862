import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { CommandSegment } from '@shared/command-templates'
import { fileInside, readFileInside } from './file-inside'

/** The prompt file of a command, named without its ending ("human-review"). The project's own comes first. */
export function resolveCommand(ivraDirectory: string, resourcesPath: string, commandName: string): string | undefined {
  const file = `${commandName}.md`
  return fileInside(join(ivraDirectory, 'commands', 'custom'), file) ?? stockCommand(resourcesPath, file)
}

/** Prompts on trial stand before the established ones. */
export function stockCommand(resourcesPath: string, file: string): string | undefined {
  const folders = [join('ivra', 'beta_2', 'commands'), join('ivra', 'commands')]
  return folders.flatMap((folder) => fileInside(join(resourcesPath, folder), file) ?? [])[0]
}

/** Puts the application's reference texts where a prompt names them. */
export function expandReferences(prompt: string, resourcesPath: string): string {
  return prompt.replace(/`@references\/([^`]+)`/g, (token, name: string) => {
    const text = readFileInside(join(resourcesPath, 'ivra', 'references'), name)
    return text === undefined ? token : `<reference name="${name}">\n${text}\n</reference>`
  })
}

/** Cuts a prompt at the templates that it names. Joined, the pieces are the prompt with every template in its place. */
export function splitAtTemplates(prompt: string, ivraDirectory: string, resourcesPath: string): CommandSegment[] {
  const manifest = readManifest(resourcesPath)
  const pieces = prompt.split(/`@templates\/([^`]+)`/)
  return pieces.flatMap((piece, index): CommandSegment[] => {
    if (index % 2 === 0) return piece ? [{ type: 'chrome', content: piece }] : []
    const own = readFileInside(join(ivraDirectory, 'custom', 'templates'), piece)
    const text = own ?? readFileInside(join(resourcesPath, 'ivra', 'templates'), piece) ?? ''
    const entry = findTemplate(manifest, piece)
    return [
      {
        type: 'template',
        content: text.trim(),
        id: entry?.id ?? piece,
        name: entry?.name ?? piece,
        file: piece,
        category: entry?.category ?? 'opinion',
        description: entry?.description ?? '',
        source: own === undefined ? 'stock' : 'custom',
      },
    ]
  })
}

interface ManifestNode {
  id: string
  name: string
  type: string
  file?: string
  category?: string
  description?: string
  children?: ManifestNode[]
}

/** Only names and descriptions come from the manifest, so the prompt can be shown without it. */
function readManifest(resourcesPath: string): ManifestNode | undefined {
  try {
    return JSON.parse(readFileSync(join(resourcesPath, 'ivra', 'templates', 'manifest.json'), 'utf8'))
  } catch {
    return undefined
  }
}

function findTemplate(node: ManifestNode | undefined, file: string): ManifestNode | undefined {
  if (node?.type === 'template' && node.file === file) return node
  for (const child of node?.children ?? []) {
    const found = findTemplate(child, file)
    if (found) return found
  }
  return undefined
}
