import { readdirSync, readFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { type DescMessage, fromJson } from '@bufbuild/protobuf'
import type { JsonSchema } from '@shared/agent-tools/input-schema'
import { agentTools } from '@shared/agent-tools/tool-table'
import type { ManifestNode } from '@shared/command-templates'
import { RunConfigFileSchema } from '@shared/schema/havrindel/v1/run_config_pb'
import { CustomWorkflowSchemaSchema, TrackerConfigSchema } from '@shared/schema/havrindel/v2/workflow_pb'
import { expect, it } from 'vitest'
import { expandReferences, splitAtTemplates } from './command-file'
import { buildDefaultWorkflow } from './default-workflow'
import { addStockCommands } from './stock-commands'

const resources = fileURLToPath(new URL('../../../../resources', import.meta.url))
const ivra = join(resources, 'ivra')
const namesIn = (folder: string) => readdirSync(join(ivra, folder)).filter((name) => name.endsWith('.md'))
const read = (file: string) => readFileSync(join(ivra, file), 'utf8')

const workflow = buildDefaultWorkflow('shop', 'main')
addStockCommands(workflow)
const commands = namesIn('commands').map((file) => ({
  file,
  text: expandReferences(read(`commands/${file}`), resources),
}))
const templatesIn = (text: string) =>
  splitAtTemplates(text, '/none', resources).flatMap((piece) => (piece.type === 'template' ? piece.file : []))

it('has a prompt for every command of a workflow', () => {
  const prompts = Object.values(workflow.commands).flatMap(({ prompt }) => (prompt ? basename(prompt) : []))
  expect(namesIn('commands')).toEqual(expect.arrayContaining(prompts))
})

it('names only references and templates that exist, and ships none that nobody names', () => {
  const texts = commands.map(({ text }) => text).join('\n')
  const references = namesIn('commands').flatMap((file) =>
    [...read(`commands/${file}`).matchAll(/`@references\/([^`]+)`/g)].map((match) => match[1]),
  )
  expect(texts).not.toContain('@references/')
  expect([...new Set(references)].sort()).toEqual(namesIn('references').sort())
  expect([...new Set(templatesIn(texts))].sort()).toEqual(namesIn('templates').sort())
})

it('shows the templates of a command in the order of its prompt', () => {
  const nodesOf = (node: ManifestNode): ManifestNode[] => [node, ...(node.children ?? []).flatMap(nodesOf)]
  const manifest = nodesOf(JSON.parse(read('templates/manifest.json')))
  const filesOf = (nodes: ManifestNode[]) => nodes.flatMap(({ type, file }) => (type === 'template' ? file : []))

  const editable = manifest.filter(({ type }) => type === 'command')
  expect(editable).toHaveLength(5)
  for (const command of editable) {
    expect(filesOf(nodesOf(command)), command.file).toEqual(templatesIn(read(`commands/${command.file}`)))
  }
  expect([...new Set(filesOf(manifest))].sort()).toEqual(namesIn('templates').sort())
})

it.each([
  { file: 'work.md', markers: ['work'] },
  { file: 'review.md', markers: ['review', 'review-forwarded', 'review-merged'] },
  { file: 'human-review.md', markers: ['human-review'] },
  { file: 'build.md', markers: ['build', 'fix', 'other'] },
  { file: 'collaborate.md', markers: [] },
])('$file knows the first messages that Ivra may send', ({ file, markers }) => {
  const text = commands.find((command) => command.file === file)?.text ?? ''
  const known = new Set([...text.matchAll(/\[route:([a-z-]+)\]/g)].map((match) => match[1]))
  expect([...known].sort()).toEqual([...markers, 'startup-error'].sort())
})

it('calls tools, arguments and statuses by names that exist', () => {
  const { statuses, queue, commands: workflowCommands } = workflow
  const known = new Set([
    ...agentTools.flatMap((tool) => (tool.internal ? [] : [tool.name, ...argumentsOf(tool.inputSchema)])),
    // A field of tool results.
    'parent_number',
    ...statuses.map(({ id }) => id),
    ...Object.keys(queue),
    ...Object.values(workflowCommands).flatMap(({ transitions }) => transitions.map(({ on }) => on)),
    'status_not_configured',
  ])
  const texts = [
    read('globals.md'),
    ...commands.map(({ text }) => text),
    ...namesIn('templates').map((file) => read(`templates/${file}`)),
  ]
  const names = texts.flatMap((text) => [...text.matchAll(/`([a-z]+(?:_[a-z]+)+)\b[^`]*`/g)].map((match) => match[1]))
  expect([...new Set(names)].filter((name) => name && !known.has(name))).toEqual([])
})

it.each<{ file: string; schema: DescMessage; examples: number }>([
  { file: 'connect-tracker.md', schema: TrackerConfigSchema, examples: 3 },
  { file: 'custom-workflow.md', schema: CustomWorkflowSchemaSchema, examples: 1 },
  { file: 'run-config.md', schema: RunConfigFileSchema, examples: 1 },
  { file: 'help.md', schema: RunConfigFileSchema, examples: 1 },
])('the examples in $file are valid', ({ file, schema, examples }) => {
  const blocks = [...read(`commands/${file}`).matchAll(/```json\n(.*?)```/gs)].map((match) => match[1] ?? '')
  expect(blocks).toHaveLength(examples)
  for (const block of blocks) fromJson(schema, JSON.parse(block))
})

const argumentsOf = ({ properties = {}, items }: JsonSchema): string[] => [
  ...Object.entries(properties).flatMap(([name, schema]) => [name, ...argumentsOf(schema)]),
  ...(items ? argumentsOf(items) : []),
]
