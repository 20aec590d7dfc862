import { readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { resolveProjectPath } from '@main/core/files/project-file'
import type { CommandSegment, ManifestNode } from '@shared/command-templates'
import { fileInside, readFileInside } from './file-inside'

/** Custom templates, by file, that replace those in the project's folder. No `text` means that the file was deleted. */
export type NewerTemplates = Map<string, { text: string | undefined; prUrl?: string }>

/** The prompt file of a command, named without its ending ("human-review"). The project's own comes first. */
export function resolveCommand(ivraDirectory: string, resourcesPath: string, commandName: string): string | undefined {
  const file = `${commandName}.md`
  return projectFile(ivraDirectory, 'commands/custom', file) ?? stockCommand(resourcesPath, file)
}

/** A beta prompt takes precedence over the regular one. */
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
export function splitAtTemplates(
  prompt: string,
  ivraDirectory: string,
  resourcesPath: string,
  newer?: NewerTemplates,
): CommandSegment[] {
  const manifest = readManifest(resourcesPath)
  const pieces = prompt.split(/`@templates\/([^`]+)`/)
  return pieces.flatMap((piece, index): CommandSegment[] => {
    if (index % 2 === 0) return piece ? [{ type: 'chrome', content: piece }] : []
    const ownFile = projectFile(ivraDirectory, 'custom/templates', piece)
    const saved = newer?.get(piece)
    const own = saved ? saved.text : ownFile && readFileSync(ownFile, 'utf8')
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
        prUrl: saved?.prUrl,
      },
    ]
  })
}

/** A file in a folder of `.ivra`. The folder can itself be a link, so the file must also lie inside the project. */
function projectFile(ivraDirectory: string, folder: string, name: string): string | undefined {
  const path = fileInside(join(ivraDirectory, folder), name)
  try {
    if (path) resolveProjectPath(dirname(ivraDirectory), path)
    return path
  } catch {
    return undefined
  }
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
