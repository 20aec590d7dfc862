/*
 * Turns a workflow into readable text by replacing status ids with their display names, first for
 * the queues and then for the commands that have transitions.
 */
import type { WorkflowSchema } from '@shared/schema/havrindel/v2/workflow_pb'
import { statusNames } from '@shared/workflow-statuses'

/** A workflow in plain sentences, one paragraph for each queue and each command that moves issues. */
export function describeWorkflow(workflow: WorkflowSchema): string {
  const names = statusNames(workflow)
  // An id that is missing from the statuses is shown as it is.
  const nameOf = (status: string) => names.get(status) ?? status

  const queues = Object.entries(workflow.queue).map(([role, { entries }]) => {
    const statuses = entries.map(({ status }) => nameOf(status)).join(', then ')
    return `${role.charAt(0).toUpperCase()}${role.slice(1)} tabs check ${statuses}.`
  })
  const commands = Object.values(workflow.commands)
    .filter(({ transitions }) => transitions.length > 0)
    .map(({ name, transitions }) => {
      // A transition without a source status omits the "from" part: "from To Do to In Progress on
      // claim_new", but "to To Do on create_bug".
      const moves = transitions.map(({ on, from, to }) => `${from && `from ${nameOf(from)} `}to ${nameOf(to)} on ${on}`)
      return `The ${name} command moves issues ${moves.join(', then ')}.`
    })
  return [...queues, ...commands].join('\n\n')
}
