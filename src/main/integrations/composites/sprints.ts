import type { WorkflowSchema } from '@shared/schema/havrindel/v2/workflow_pb'
import type { IssueTrackerProvider } from '../contracts/issue-tracker'

/** The board on which a project plans its issues in sprints. */
export interface SprintBoard {
  boardId: string
  projectKey: string
}

export interface PlannedSprint {
  id: string
  name: string
}

/** Puts issues into the active sprint; nothing happens without one. */
export async function planForActiveSprint(
  tracker: IssueTrackerProvider,
  { boardId }: SprintBoard,
  issueKeys: string[],
): Promise<PlannedSprint | undefined> {
  const sprint = await tracker.getActiveSprint(boardId)
  if (!sprint) return undefined
  await tracker.assignToSprint(sprint.id, issueKeys)
  return { id: sprint.id, name: sprint.name }
}

/** Undefined for a project that does not work in sprints. */
export function sprintBoardOf(workflow: WorkflowSchema | undefined): SprintBoard | undefined {
  const { usesSprints, boardId, projectKey } = workflow?.tracker?.jira ?? {}
  return usesSprints && boardId && projectKey ? { boardId: `${boardId}`, projectKey } : undefined
}
