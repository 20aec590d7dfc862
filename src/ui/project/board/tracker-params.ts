import { DEFAULT_DISPATCH_LABEL } from '@shared/dispatch'
import type { TrackerKind, TrackerParams } from '@shared/issues'
import { type JiraConfig, OwnerType, type WorkflowSchema } from '@shared/schema/havrindel/v2/workflow_pb'
import { statusNames } from '@shared/workflow-statuses'
import { buildBoardStatuses } from './board-statuses'

const NO_REPOSITORY = { project_owner: '', project_identifier: '', repo: '' }

/** The tracker of a project window, which always knows its dispatch label. */
export type ProjectTracker = TrackerParams & { label: string }

/** The parameters of every request to the project's tracker; null while the tracker's settings are incomplete. */
export function buildTrackerParams(workflow: WorkflowSchema): ProjectTracker | null {
  const { tracker } = workflow
  if (!tracker) return null
  const common = {
    label: tracker.label || DEFAULT_DISPATCH_LABEL,
    board_statuses: buildBoardStatuses(workflow).map(({ name }) => name),
  }

  // The workflow file can also name a tracker that Ivra does not know. The first request refuses it.
  const kind = tracker.provider as TrackerKind | ''
  switch (kind) {
    case '':
      return null

    case 'local':
      return { provider: 'local', ...NO_REPOSITORY, ...common }

    case 'jira': {
      const { jira } = tracker
      if (!jira?.site || !jira.projectKey) return null
      return {
        provider: 'jira',
        ...NO_REPOSITORY,
        site: jira.site,
        project_key: jira.projectKey,
        ...(jira.boardId && { board_id: String(jira.boardId) }),
        ...common,
        ...jiraBoard(jira.board),
      }
    }

    case 'linear': {
      const { linear } = tracker
      if (!linear?.teamId || !linear.teamKey) return null
      return {
        provider: 'linear',
        ...NO_REPOSITORY,
        team_id: linear.teamId,
        team_key: linear.teamKey,
        uses_cycles: linear.usesCycles ? 'true' : 'false',
        ...common,
      }
    }

    default: {
      const { owner, repo, projectNumber } = tracker
      if (!owner?.name || !repo || !projectNumber) return null
      return {
        provider: kind satisfies 'github',
        project_owner: owner.name,
        project_identifier: String(projectNumber),
        repo,
        // Without a type in the workflow, the tracker asks GitHub for it.
        ...(owner.type && { owner_type: owner.type === OwnerType.ORGANIZATION ? 'organization' : 'user' }),
        done_status: statusNames(workflow).get('done'),
        ...common,
      }
    }
  }
}

function jiraBoard(board: JiraConfig['board']): Partial<TrackerParams> {
  switch (board.case) {
    case 'scrumBoard':
      return { board_type: 'scrum', board_url: board.value.url, board_jql: board.value.jql }
    case 'kanbanBoard': {
      const { url, jql, backlogUrl, backlogJql } = board.value
      return { board_type: 'kanban', board_url: url, board_jql: jql, backlog_url: backlogUrl, backlog_jql: backlogJql }
    }
    case 'otherBoard':
      return { board_type: 'other', board_url: board.value.url, board_jql: board.value.jql }
    default:
      return {}
  }
}
