import { mkdir, readFile, rename, rm, rmdir } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import type { ReadableStream } from 'node:stream/web'
import { create } from '@bufbuild/protobuf'
import { registerService, type ServiceRegistry } from '@main/core/calls/service-registry'
import { retryWhileInUse } from '@main/core/files/retry-while-in-use'
import { describeNetworkError, publicHosts } from '@main/integrations'
import {
  ListTemplatesResponseSchema,
  ScaffoldTemplateResponseSchema,
  TemplateService,
} from '@shared/schema/havrindel/v1/template_pb'
import { writeJsonFile } from '../workflow/json-file'
import { unpackArchive } from './unpack-archive'

interface Template {
  id: string
  name: string
  description: string
  source: { github?: { owner: string; repo: string; defaultBranch?: string } }
  hasIssues: boolean
  hasRunConfig: boolean
}

interface TemplateNeeds {
  resourcesPath: string
  fetch: typeof fetch
}

/** Offers the projects that a new one can start from. */
export function registerTemplateService(registry: ServiceRegistry, needs: TemplateNeeds): void {
  const readTemplates = async (): Promise<Template[]> =>
    JSON.parse(await readFile(join(needs.resourcesPath, 'templates', 'registry.json'), 'utf8')).templates

  registerService(registry, TemplateService, {
    async listTemplates() {
      const templates = (await readTemplates()).map(({ source: { github }, ...template }) => ({
        ...template,
        source: { source: github && { case: 'github' as const, value: github } },
      }))
      return create(ListTemplatesResponseSchema, { templates })
    },
    async scaffoldTemplate({ templateId, destinationPath }) {
      const template = (await readTemplates()).find(({ id }) => id === templateId)
      if (!template) throw new Error(`Template not found: ${templateId}`)
      const archive = await download(template, needs.fetch)
      await makeRoom(destinationPath)
      await createProject(archive, destinationPath, templateId)
      return create(ScaffoldTemplateResponseSchema, { directoryPath: destinationPath })
    },
  })
}

async function download({ id, source }: Template, fetchFn: typeof fetch): Promise<ReadableStream> {
  if (!source.github) throw new Error(`Template "${id}" does not have a GitHub source`)
  const { owner, repo, defaultBranch } = source.github
  const path = `${owner}/${repo}/archive/refs/heads/${defaultBranch || 'main'}.tar.gz`
  const response = await fetchFn(`${publicHosts().githubWeb}/${path}`).catch((error) => {
    throw new Error(
      `The template could not be downloaded. Check your network connection: ${describeNetworkError(error)}`,
    )
  })
  if (!response.ok) {
    throw new Error(`Failed to download template archive: ${response.status} ${response.statusText}`)
  }
  if (!response.body) throw new Error('Empty response body when downloading template archive')
  return response.body as ReadableStream
}

/** Unpacks beside the directory, so that half a project never stands there, not even when Ivra is killed. */
async function createProject(archive: ReadableStream, directory: string, templateId: string): Promise<void> {
  const unfinished = join(dirname(directory), `.${basename(directory)}.ivra-unfinished`)
  await rm(unfinished, { recursive: true, force: true })
  const created = await mkdir(unfinished, { recursive: true })
  try {
    await unpackArchive(archive, unfinished)
    writeJsonFile(unfinished, '.ivra/template-metadata.json', { templateId })
    await retryWhileInUse(() => rename(unfinished, directory))
  } catch (error) {
    await retryWhileInUse(() => rm(created ?? unfinished, { recursive: true, force: true }))
    throw error
  }
}

/** Unpacked over other files, a template would replace them. */
async function makeRoom(directory: string): Promise<void> {
  await rmdir(directory).catch((error) => {
    if (error.code !== 'ENOENT') throw new Error(`${directory} already exists and is not an empty directory`)
  })
}
