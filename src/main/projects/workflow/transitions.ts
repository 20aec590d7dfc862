import { findCommand } from '@shared/command-name'
import type { TransitionDefinition, WorkflowSchema } from '@shared/schema/havrindel/v2/workflow_pb'
import { statusNames } from '@shared/workflow-statuses'
import { completeWorkflow } from './complete-workflow'

/** Tells an agent which status each trigger of its command leads to. Empty when the command moves no issues. */
export function resolveTransitions(workflowsJson: string, commandName: string): string {
  let workflow: WorkflowSchema
  try {
    workflow = completeWorkflow(workflowsJson).workflow
  } catch {
    return ''
  }
  const transitions = findCommand(workflow, commandName)?.transitions ?? []
  if (transitions.length === 0) return ''

  const names = statusNames(workflow)
  const nameOf = (status: string) => names.get(status) || status
  const triggers = new Map<string, TransitionDefinition[]>()
  for (const transition of transitions) {
    triggers.set(transition.on, [...(triggers.get(transition.on) ?? []), transition])
  }
  const resolved = [...triggers].map(([on, sameTrigger]) => [
    on,
    {
      to: oneOrAll(sameTrigger.map(({ to }) => nameOf(to))),
      from: oneOrAll(sameTrigger.flatMap(({ from }) => (from ? nameOf(from) : []))),
    },
  ])
  const json = JSON.stringify(Object.fromEntries(resolved), null, 2)
  return `## Resolved Transitions\n\n\`\`\`json\n${json}\n\`\`\``
}

function oneOrAll(names: string[]): string | string[] | undefined {
  const distinct = [...new Set(names)]
  return distinct.length > 1 ? distinct : distinct[0]
}
