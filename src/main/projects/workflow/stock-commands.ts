import { create, type MessageInitShape } from '@bufbuild/protobuf'
import {
  CommandDefinitionSchema,
  TransitionDefinitionSchema,
  type WorkflowSchema,
} from '@shared/schema/havrindel/v2/workflow_pb'

type Command = MessageInitShape<typeof CommandDefinitionSchema>

const ephemeral: Command['tab'] = { lifecycle: { case: 'ephemeral', value: {} } }

/** Commands that the application itself offers in every project. */
const STOCK_COMMANDS: Record<string, Command> = {
  run_config: {
    name: 'Run Config',
    description: 'Generate or update run configurations interactively',
    prompt: 'commands/run-config.md',
    tab: ephemeral,
  },
  custom_workflow: {
    name: 'Custom Workflow',
    description: 'Create a new custom workflow interactively',
    prompt: 'commands/custom-workflow.md',
    tab: ephemeral,
  },
  connect_tracker: {
    name: 'Connect Tracker',
    description: 'Connect to an issue tracker',
    prompt: 'commands/connect-tracker.md',
    tab: ephemeral,
    parameters: {
      tracker_preference: {
        type: 'string',
        required: true,
        description: 'Tracker provider: github, jira, or linear',
      },
    },
  },
  setup_devcontainer: {
    name: 'Set up Dev Container',
    description: 'Generate devcontainer.json and configure container runtime',
    prompt: 'commands/setup-devcontainer.md',
    tab: ephemeral,
  },
}

/** By the command that they belong to. */
const STOCK_TRANSITIONS = {
  human_review: [{ on: 'rereview', from: 'human_review', to: 'in_review' }],
}

/** Adds the commands and transitions that a workflow lacks; whether there were any. */
export function addStockCommands(workflow: WorkflowSchema): boolean {
  let added = false
  for (const [key, command] of Object.entries(STOCK_COMMANDS)) {
    if (workflow.commands[key]) continue
    workflow.commands[key] = create(CommandDefinitionSchema, command)
    added = true
  }
  for (const [key, transitions] of Object.entries(STOCK_TRANSITIONS)) {
    const own = workflow.commands[key]?.transitions
    for (const transition of transitions) {
      if (!own || own.some(({ on }) => on === transition.on)) continue
      own.push(create(TransitionDefinitionSchema, transition))
      added = true
    }
  }
  return added
}
