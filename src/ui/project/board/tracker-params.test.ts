import { OwnerType } from '@shared/schema/havrindel/v2/workflow_pb'
import { expect, it } from 'vitest'
import { createWorkflow } from '../../../../test/builders/board'
import { buildTrackerParams } from './tracker-params'

const board_statuses = ['To Do', 'In Progress', 'AI Review', 'In Review']
const noRepository = { project_owner: '', project_identifier: '', repo: '' }
const github = {
  provider: 'github',
  owner: { name: 'acme', type: OwnerType.ORGANIZATION },
  repo: 'shop',
  projectNumber: 7,
}

it.each([
  { tracker: undefined, params: null },
  { tracker: { provider: 'local' }, params: { provider: 'local', ...noRepository, label: 'ivra', board_statuses } },
  {
    tracker: github,
    params: {
      provider: 'github',
      project_owner: 'acme',
      project_identifier: '7',
      repo: 'shop',
      owner_type: 'organization',
      done_status: 'Done',
      label: 'ivra',
      board_statuses,
    },
  },
  { tracker: { ...github, projectNumber: 0 }, params: null },
  { tracker: { provider: 'jira', jira: { site: 'acme.atlassian.net' } }, params: null },
  {
    tracker: {
      provider: 'jira',
      label: 'agents',
      jira: {
        site: 'acme.atlassian.net',
        projectKey: 'SHOP',
        boardId: 3,
        board: { case: 'kanbanBoard' as const, value: { url: 'u', jql: 'j', backlogUrl: 'bu', backlogJql: 'bj' } },
      },
    },
    params: {
      provider: 'jira',
      ...noRepository,
      site: 'acme.atlassian.net',
      project_key: 'SHOP',
      board_id: '3',
      label: 'agents',
      board_statuses,
      board_type: 'kanban',
      board_url: 'u',
      board_jql: 'j',
      backlog_url: 'bu',
      backlog_jql: 'bj',
    },
  },
  {
    tracker: { provider: 'linear', linear: { teamId: 't', teamKey: 'OPS' } },
    params: {
      provider: 'linear',
      ...noRepository,
      team_id: 't',
      team_key: 'OPS',
      uses_cycles: 'false',
      label: 'ivra',
      board_statuses,
    },
  },
])('turns the tracker $tracker into $params', ({ tracker, params }) => {
  expect(buildTrackerParams(createWorkflow({ tracker }))).toEqual(params)
})

it('shows every status when no queue names one', () => {
  expect(buildTrackerParams(createWorkflow({ queue: {} }))?.board_statuses).toEqual([...board_statuses, 'Done'])
})
