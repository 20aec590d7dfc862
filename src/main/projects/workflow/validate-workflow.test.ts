import { fromJson, type JsonObject, toJson } from '@bufbuild/protobuf'
import { WorkflowSchemaSchema } from '@shared/schema/havrindel/v2/workflow_pb'
import { expect, it } from 'vitest'
import { buildDefaultWorkflow } from './default-workflow'
import { validateWorkflow } from './validate-workflow'

const valid = toJson(WorkflowSchemaSchema, buildDefaultWorkflow('shop', 'main')) as JsonObject
const ephemeral = { ephemeral: {} }

it.each<{ change: JsonObject; errors: string[] }>([
  { change: {}, errors: [] },
  {
    change: { version: '', project: { description: 'A shop' }, tracker: null },
    errors: [
      'Missing required field: version',
      'Missing required field: project.name',
      'Missing required field: tracker.provider',
    ],
  },
  {
    // The queues and transitions refer to nothing then, which says no more.
    change: { statuses: [] },
    errors: ['At least one status must be defined'],
  },
  {
    change: { statuses: [{ name: 'New' }, { id: 'new' }, { id: 'new' }], commands: {}, queue: {} },
    errors: [
      'At least one command must be defined',
      'Status definition has an empty id',
      'Duplicate status id: "new"',
      'Queue must contain at least one role',
    ],
  },
  {
    change: {
      queue: { boss: {}, worker: { entries: [{ status: 'ready' }, {}, { status: 'ready' }, { status: 'later' }] } },
      tracker: { provider: 'local', statusOptions: { later: { optionId: '1' } } },
    },
    errors: [
      'Queue role "boss" is not a valid role. Valid roles: worker, reviewer, planner, admin, human-review, in_progress',
      'Queue role "boss" has no entries',
      'Queue role "worker" entry[1]: status must not be empty',
      `Queue role "worker" entry[2]: duplicate status "ready" within this role's queue`,
      'Queue role "worker" entry[3]: status "later" does not reference a defined status',
      'tracker.status_options key "later" does not reference a defined status',
    ],
  },
  { change: { tracker: { provider: 'jira' } }, errors: ['Jira provider requires tracker.jira configuration'] },
  {
    change: { tracker: { provider: 'jira', jira: { site: 'shop.atlassian.net' } }, scm: { provider: 'gitlab' } },
    errors: [
      'tracker.jira.project_key is required (e.g., "PROJ")',
      'GitLab SCM provider requires scm.gitlab configuration',
    ],
  },
  { change: { scm: { provider: 'github' } }, errors: [] },
  { change: { scm: {} }, errors: ['scm.provider is required when scm section is present'] },
  { change: { scm: { provider: 'svn' } }, errors: ['Unknown SCM provider: "svn"'] },
  {
    change: { scm: { provider: 'azure_devops', azureDevops: { project: 'shop' } } },
    errors: ['scm.azure_devops.organization is required'],
  },
  {
    change: {
      commands: {
        work: { parameters: { issue: { type: 'number' } } },
        ship: {
          tab: ephemeral,
          transitions: [
            { on: 'go', from: 'ready', to: 'done' },
            { on: 'go', from: 'ready', to: 'later' },
            { to: 'done' },
            { on: 'make' },
            { on: 'make', to: 'done' },
          ],
        },
      },
    },
    errors: [
      'Command "work": tab lifecycle must be set (persistent or ephemeral)',
      'Command "work" parameter "issue": unknown type "number" (expected "string" or "integer")',
      'Command "ship" transition[1]: "to" references undefined status "later"',
      'Command "ship": duplicate transition from "ready" on "go"',
      'Command "ship" transition[2]: "on" trigger must not be empty',
      'Command "ship" transition[3]: "to" status must not be empty',
    ],
  },
])('finds $errors', ({ change, errors }) => {
  expect(validateWorkflow(fromJson(WorkflowSchemaSchema, { ...valid, ...change }))).toEqual(errors)
})
