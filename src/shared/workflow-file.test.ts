/*
 * Parses a sample of each project file into its Protobuf message and turns the message back into
 * JSON, which must equal the sample. Reading alone already fails for an unknown field name,
 * because `fromJson` is called without the option to ignore those. A field that is added to a
 * schema is covered only once the sample contains it, with a value other than its default, since
 * `toJson` leaves out plain fields that hold their default.
 */
import { type DescMessage, fromJson, type JsonValue, toJson } from '@bufbuild/protobuf'
import { CustomWorkflowSchemaSchema, WorkflowSchemaSchema } from '@shared/schema/havrindel/v2/workflow_pb'
import { expect, it } from 'vitest'

// Projects have these files committed: a renamed field or a changed kind of value would make them invalid.
it.each<{ file: string; schema: DescMessage; content: JsonValue }>([
  {
    file: 'workflows.json',
    schema: WorkflowSchemaSchema,
    content: {
      version: '2',
      project: { name: 'shop', description: 'A small shop' },
      tracker: {
        provider: 'github',
        label: 'ivra',
        statusOptions: { ready: { optionId: 'f75ad846' } },
        jira: {
          site: 'shop.example',
          projectKey: 'SHOP',
          boardId: 4,
          usesSprints: true,
          kanbanBoard: { url: 'u', jql: 'j', backlogUrl: 'bu', backlogJql: 'bj' },
        },
        linear: { teamId: 't1', teamKey: 'SHO', usesCycles: true },
        owner: { name: 'acme', type: 'OWNER_TYPE_ORGANIZATION' },
        repo: 'shop',
        projectNumber: 7,
        statusFieldId: 'PVTSSF_1',
      },
      scm: {
        provider: 'gitlab',
        gitlab: { host: 'git.example', projectPath: 'acme/shop' },
        bitbucketCloud: { workspace: 'acme', repoSlug: 'shop' },
        azureDevops: { organization: 'acme', project: 'shop' },
      },
      git: { defaultBranch: 'main', branchPattern: 'task/{number}', commitFormat: 'conventional' },
      autonomy: { default: 'full' },
      statuses: [{ id: 'ready', name: 'To Do', color: '#969696' }],
      queue: { 'human-review': { entries: [{ status: 'ready' }] } },
      commands: {
        work: {
          name: 'Work',
          description: 'Find and execute a task',
          prompt: 'commands/work.md',
          tab: { persistent: { minAllocation: 3 } },
          parameters: { issue_id: { type: 'string', required: true, description: 'The issue' } },
          transitions: [{ on: 'stuck', from: 'in_progress', to: 'ready' }],
        },
        help: { tab: { ephemeral: {} } },
      },
      notifications: { slack: { channel: '#shop' } },
      demo: true,
    },
  },
  {
    file: 'custom-workflows.json',
    schema: CustomWorkflowSchemaSchema,
    content: {
      categories: {
        docs: { name: 'Docs', workflows: { notes: { name: 'Notes', prompt: 'commands/custom/notes.md' } } },
      },
    },
  },
])('$file is read strictly and written back as it was', ({ schema, content }) => {
  // Writing back catches what reading lets through: `fromJson` also accepts a field's original
  // name from the schema, but `toJson` writes the JSON name. Likewise, if `boardId` became a
  // 64-bit integer, 4 would still be read but come back as "4".
  expect(toJson(schema, fromJson(schema, content))).toEqual(content)
})
