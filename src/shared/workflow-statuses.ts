import type { WorkflowSchema } from './schema/havrindel/v2/workflow_pb'

/** The names of a workflow's statuses by their ids. Trackers and people know a status by its name. */
export function statusNames({ statuses }: WorkflowSchema): Map<string, string> {
  return new Map(statuses.map(({ id, name }) => [id, name]))
}

/** The statuses that tabs of a role take their work from, in order of priority. */
export function resolveRoleStatusDisplayNames(workflow: WorkflowSchema | undefined, role: string): string[] {
  if (!workflow) return []
  const names = statusNames(workflow)
  return (workflow.queue[role]?.entries ?? []).flatMap(({ status }) => names.get(status) ?? [])
}
