import { toJsonString } from '@bufbuild/protobuf'
import { WorkflowSchemaSchema } from '@shared/schema/havrindel/v2/workflow_pb'
import { expect, it } from 'vitest'
import { buildDefaultWorkflow } from './default-workflow'
import { addStockCommands } from './stock-commands'
import { resolveTransitions } from './transitions'

const workflow = buildDefaultWorkflow('shop', 'main')
addStockCommands(workflow)
const text = toJsonString(WorkflowSchemaSchema, workflow)

it.each([
  {
    command: 'build',
    transitions: {
      create_single_issue: { to: 'To Do' },
      create_sub_issue: { to: 'To Do' },
      create_bug: { to: 'To Do' },
    },
  },
  {
    command: 'human-review',
    transitions: {
      approve: { to: 'Done', from: ['In Review', 'AI Review'] },
      request_changes: { to: 'To Do', from: ['In Review', 'AI Review'] },
      rereview: { to: 'AI Review', from: 'In Review' },
    },
  },
])('names the statuses that $command moves issues between', ({ command, transitions }) => {
  const [, json = ''] = /^## Resolved Transitions\n\n```json\n(.*)\n```$/s.exec(resolveTransitions(text, command)) ?? []
  expect(JSON.parse(json)).toEqual(transitions)
})

it.each([
  { command: 'guardrail', workflows: text },
  { command: 'work', workflows: '{' },
])('has nothing to say about $command', ({ command, workflows }) => {
  expect(resolveTransitions(workflows, command)).toBe('')
})
