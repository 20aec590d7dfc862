/*
 * Supplies the complete starting workflow as a schema message: statuses, the queue that each role
 * checks, and the commands with their allowed moves. Status ids tie these parts together, so an id
 * that changes in the list must change in the queues and transitions as well. An issue normally
 * goes from ready through in_progress and in_review to human_review and done, and a request for
 * changes sends it back to ready. Beware of the names: the id in_review is shown as "AI Review",
 * while "In Review" is the name of human_review.
 */
import { create } from '@bufbuild/protobuf'
import { DEFAULT_DISPATCH_LABEL } from '@shared/dispatch'
import { type WorkflowSchema, WorkflowSchemaSchema } from '@shared/schema/havrindel/v2/workflow_pb'

/** The workflow of a project that nobody has changed yet: its issues live in Ivra. */
export function buildDefaultWorkflow(projectName: string, defaultBranch: string): WorkflowSchema {
  // Each default queue checks one status: entries('ready') gives { entries: [{ status: 'ready' }]
  // }. The schema takes a list, so a queue could check several in order.
  const entries = (status: string) => ({ entries: [{ status }] })
  // The lifecycle is a protobuf oneof, in which the case names the variant and the value holds its
  // fields. "as const" keeps the case a literal type, since a plain string would not match the
  // variant. So persistent(3) yields the persistent case with a minAllocation of 3.
  const persistent = (minAllocation: number) => ({
    lifecycle: { case: 'persistent' as const, value: { minAllocation } },
  })
  const ephemeral = { lifecycle: { case: 'ephemeral' as const, value: {} } }
  // Returns an object keyed by issue_id rather than the bare parameter, so it can be a command's
  // whole parameter map or, as in build, be spread beside other parameters.
  const issue = (required: boolean, description: string) => ({ issue_id: { type: 'string', required, description } })

  // The plain nested objects become messages here, and fields left out get the schema's defaults.
  // Guardrail, for example, ends up with an empty list of transitions, which readers can use
  // without a check.
  return create(WorkflowSchemaSchema, {
    version: '2',
    project: { name: projectName },
    tracker: { provider: 'local', label: DEFAULT_DISPATCH_LABEL },
    git: { defaultBranch, branchPattern: 'task/ISSUE-{number}-{description}', commitFormat: 'conventional' },
    autonomy: { default: 'full' },
    statuses: [
      { id: 'ready', name: 'To Do', color: '#969696' },
      { id: 'in_progress', name: 'In Progress', color: '#3D7BF8' },
      { id: 'in_review', name: 'AI Review', color: '#8b5cf6' },
      { id: 'human_review', name: 'In Review', color: '#22c55e' },
      { id: 'done', name: 'Done', color: '#969696' },
    ],
    queue: {
      worker: entries('ready'),
      reviewer: entries('in_review'),
      'human-review': entries('human_review'),
      in_progress: entries('in_progress'),
    },
    commands: {
      work: {
        name: 'Work',
        description: 'Find and execute the highest-priority task',
        prompt: 'commands/work.md',
        tab: persistent(3),
        parameters: issue(true, 'The issue number to work on'),
        transitions: [
          { on: 'claim_new', from: 'ready', to: 'in_progress' },
          { on: 'submit', from: 'in_progress', to: 'in_review' },
          { on: 'stuck', from: 'in_progress', to: 'ready' },
        ],
      },
      review: {
        name: 'Review',
        description: 'Review a pull request for correctness and quality',
        prompt: 'commands/review.md',
        tab: persistent(1),
        parameters: issue(true, 'The issue to review'),
        transitions: [
          { on: 'approve', from: 'in_review', to: 'human_review' },
          { on: 'approve_subtask', from: 'in_review', to: 'done' },
          { on: 'request_changes', from: 'in_review', to: 'ready' },
        ],
      },
      build: {
        name: 'Build',
        description: 'Plan features or triage bugs',
        prompt: 'commands/build.md',
        tab: ephemeral,
        parameters: {
          ...issue(false, 'Plan around an existing issue'),
          description: { type: 'string', description: 'Freeform description of what to build or fix' },
        },
        transitions: [
          { on: 'create_single_issue', to: 'ready' },
          { on: 'create_sub_issue', to: 'ready' },
          { on: 'create_bug', to: 'ready' },
        ],
      },
      collaborate: {
        name: 'Collaborate',
        description: 'Pair with another agent in a shared session',
        prompt: 'commands/collaborate.md',
        tab: ephemeral,
        transitions: [
          { on: 'create_tracking', to: 'in_progress' },
          { on: 'submit', from: 'in_progress', to: 'human_review' },
        ],
      },
      guardrail: {
        name: 'Guardrail',
        description: 'Define and update quality gates',
        prompt: 'commands/guardrail.md',
        tab: ephemeral,
      },
      permissions: {
        name: 'Permissions',
        description: 'Scan and consolidate agent tool permissions',
        prompt: 'commands/permissions.md',
        tab: ephemeral,
      },
      human_review: {
        name: 'Human Review',
        description: 'Human-driven review session for an issue and its PR',
        prompt: 'commands/human-review.md',
        tab: ephemeral,
        parameters: issue(false, 'The issue number to review (prompts if not provided)'),
        transitions: [
          { on: 'approve', from: 'human_review', to: 'done' },
          { on: 'approve', from: 'in_review', to: 'done' },
          { on: 'request_changes', from: 'human_review', to: 'ready' },
          { on: 'request_changes', from: 'in_review', to: 'ready' },
        ],
      },
      claude_chat: { name: 'Claude Chat', description: 'Open a Claude SDK chat session', tab: ephemeral },
    },
  })
}
