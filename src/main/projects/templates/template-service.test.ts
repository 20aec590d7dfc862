import { mkdirSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { gzipSync } from 'node:zlib'
import { create } from '@bufbuild/protobuf'
import { callsOf, ServiceRegistry } from '@main/core/calls/service-registry'
import {
  ListTemplatesRequestSchema,
  ScaffoldTemplateRequestSchema,
  TemplateService,
} from '@shared/schema/havrindel/v1/template_pb'
import { Header } from 'tar'
import { expect, it } from 'vitest'
import { readFiles, writeFiles } from '../../../../test/builders/files'
import { startServer } from '../../../../test/builders/http-server'
import { replacePublicHosts } from '../../../../test/builders/public-hosts'
import { temporaryFolder } from '../../../../test/builders/temporary-folder'
import { registerTemplateService } from './template-service'

const github = { owner: 'acme', repo: 'shop' }
const TEMPLATES = [
  { id: 'shop', name: 'Shop', description: 'Sells', source: { github }, hasIssues: true, hasRunConfig: false },
  { id: 'shop', name: 'Second', description: '', source: {}, hasIssues: false, hasRunConfig: false },
  { id: 'bare', name: 'Bare', description: '', source: {}, hasIssues: false, hasRunConfig: false },
]

interface Entry {
  path: string
  text?: string
  type?: 'File' | 'SymbolicLink' | 'Link'
  linkpath?: string
}

/** An archive as GitHub makes them, with entries that tar itself would refuse to write. */
function pack(entries: Entry[]): Buffer {
  const blocks = entries.flatMap(({ path, text = '', type = 'File', linkpath }) => {
    const header = new Header({ path, type, linkpath, size: text.length, mode: 0o644, mtime: new Date() })
    header.encode()
    return [header.block ?? Buffer.alloc(0), Buffer.from(text.padEnd(Math.ceil(text.length / 512) * 512, '\0'))]
  })
  return gzipSync(Buffer.concat([...blocks, Buffer.alloc(1024)]))
}

/** Answers with `archive` under the address of the template's main branch. */
async function createService(archive: Buffer) {
  const resourcesPath = temporaryFolder()
  writeFiles(resourcesPath, { 'templates/registry.json': JSON.stringify({ templates: TEMPLATES }) })
  const url = await startServer(({ url }, response) => {
    if (url === '/acme/shop/archive/refs/heads/main.tar.gz') response.end(archive)
    else response.writeHead(404).end()
  })
  replacePublicHosts({ githubWeb: url })
  const registry = new ServiceRegistry()
  registerTemplateService(registry, { resourcesPath, fetch })
  const calls = callsOf(registry, TemplateService)
  return {
    list: async () => (await calls.listTemplates(create(ListTemplatesRequestSchema))).templates,
    scaffold: (destinationPath: string, templateId = 'shop') =>
      calls.scaffoldTemplate(create(ScaffoldTemplateRequestSchema, { templateId, destinationPath })),
  }
}

it('lists the templates, and starts a project from one', async () => {
  const { list, scaffold } = await createService(
    pack([
      { path: 'shop-main/src/a.ts', text: 'export {}' },
      { path: 'shop-main/AGENTS.md', text: 'Sell' },
      { path: 'shop-main/CLAUDE.md', type: 'SymbolicLink', linkpath: 'AGENTS.md' },
    ]),
  )
  expect(await list()).toMatchObject([
    { id: 'shop', hasIssues: true, source: { source: { case: 'github', value: { ...github, defaultBranch: '' } } } },
    { name: 'Second', source: { source: { case: undefined } } },
    { id: 'bare' },
  ])

  const destination = join(temporaryFolder(), 'new', 'project')
  expect(await scaffold(destination)).toMatchObject({ directoryPath: destination })
  expect(readFiles(destination)).toEqual({
    '.ivra/template-metadata.json': '{\n  "templateId": "shop"\n}\n',
    'AGENTS.md': 'Sell',
    'src/a.ts': 'export {}',
  })
})

const link = (path: string, linkpath: string): Entry => ({ path, type: 'SymbolicLink', linkpath })

it.each<{ way: string; entries: Entry[] }>([
  { way: 'a path', entries: [{ path: 's/../../outside/a.txt', text: 'evil' }] },
  { way: 'an absolute path', entries: [{ path: '/outside/a.txt', text: 'evil' }] },
  { way: 'a link', entries: [link('s/way', '../outside'), { path: 's/way/a.txt', text: 'evil' }] },
  { way: 'the folder of the metadata', entries: [link('s/.ivra', '../outside')] },
  { way: 'two links', entries: [link('s/here', '.'), link('s/.ivra', 'here/../outside')] },
  {
    way: 'a second name of a file',
    entries: [
      { path: 's/way', type: 'Link', linkpath: 's/../outside/a.txt' },
      { path: 's/way', text: 'evil' },
    ],
  },
])('lets no archive out of the folder through $way', async ({ entries }) => {
  const folder = temporaryFolder()
  writeFiles(folder, { 'outside/a.txt': 'mine' })
  const { scaffold } = await createService(pack([{ path: 's/first.txt', text: '1' }, ...entries]))

  await scaffold(join(folder, 'project')).catch(() => {})
  expect(readFiles(join(folder, 'outside'))).toEqual({ 'a.txt': 'mine' })
})

const whole = pack([{ path: 's/a.txt', text: 'a'.repeat(5000) }])

it.each([
  { templateId: 'none', error: 'Template not found: none' },
  { templateId: 'bare', error: 'Template "bare" does not have a GitHub source' },
  { archive: Buffer.from('<html>'), error: /incorrect header|TAR_BAD_ARCHIVE/i },
  { archive: whole.subarray(0, whole.length - 20), error: /unexpected end|TAR_BAD_ARCHIVE|truncated/i },
])('fails with $error and leaves no half project', async ({ templateId, archive = whole, error }) => {
  const folder = temporaryFolder()
  const { scaffold } = await createService(archive)
  await expect(scaffold(join(folder, 'project'), templateId)).rejects.toThrow(error)
  expect(readdirSync(folder)).toEqual([])
})

it('unpacks into an empty folder, but not over files', async () => {
  const folder = temporaryFolder()
  // A killed run has left half a project.
  writeFiles(folder, { '.project.ivra-unfinished/half.txt': '', 'taken/a.txt': 'mine' })
  mkdirSync(join(folder, 'project'))
  const { scaffold } = await createService(whole)
  await scaffold(join(folder, 'project'))
  await expect(scaffold(join(folder, 'taken'))).rejects.toThrow('already exists and is not an empty directory')
  expect(Object.keys(readFiles(folder))).toEqual([
    'project/.ivra/template-metadata.json',
    'project/a.txt',
    'taken/a.txt',
  ])
})

it('tells when the archive cannot be had', async () => {
  const { scaffold } = await createService(whole)
  replacePublicHosts({ githubWeb: await startServer((_request, response) => response.writeHead(404).end()) })
  await expect(scaffold(join(temporaryFolder(), 'project'))).rejects.toThrow(
    'Failed to download template archive: 404 Not Found',
  )
})
