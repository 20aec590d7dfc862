import type { IssueTrackerProvider } from '@main/integrations'

/** Each names the arguments it takes; they have been checked against the tool table. */
export type TrackerMethod = (tracker: IssueTrackerProvider, params: never) => Promise<unknown>

interface OneIssue {
  issue_number: number
}

interface NewIssue {
  title: string
  body: string
  assignees?: string[]
  labels?: string[]
  add_to_project?: boolean
  issuetype?: string
  status?: string
  parent_id?: string
}

interface Attachment extends OneIssue {
  data: string
  filename: string
  mime_type: string
}

/** The methods that map to a single tracker call. */
export const issueMethods: Record<string, TrackerMethod> = {
  listIssuesByStatus: (tracker, { status }: { status: string }) => tracker.listIssuesByStatus(status),
  getIssue: (tracker, { issue_number }: OneIssue) => tracker.getIssue(issue_number),
  createIssue: (tracker, { title, body, add_to_project, parent_id, ...issue }: NewIssue) => {
    const { assignees, labels, issuetype, status } = issue
    const options = { assignees, labels, issuetype, status, addToProject: add_to_project, parentId: parent_id }
    return tracker.createIssue(title, body, options)
  },
  editIssue: (tracker, { issue_number, title, body }: OneIssue & Partial<NewIssue>) =>
    tracker.editIssue(issue_number, { title, body }),
  assignIssue: (tracker, { issue_number, assignees }: OneIssue & { assignees: string[] }) =>
    tracker.assignIssue(issue_number, assignees),
  removeLabel: (tracker, { issue_number, labels }: OneIssue & { labels: string[] }) =>
    tracker.removeLabel(issue_number, labels),
  uploadIssueAttachment: async (tracker, { issue_number, data, filename, mime_type }: Attachment) => {
    // Anything else, such as a data URL, would be decoded all the same, to a broken file.
    if (!/^[\w+/=\s-]+$/.test(data)) throw new Error('data must be Base64, and nothing else')
    return tracker.uploadIssueAttachment(issue_number, data, filename, mime_type)
  },

  postIssueComment: (tracker, { issue_number, body }: OneIssue & { body: string }) =>
    tracker.postIssueComment(issue_number, body),
  getComment: (tracker, { comment_id }: { comment_id: string }) => tracker.getComment(comment_id),
  listIssueComments: (tracker, { issue_number }: OneIssue) => tracker.listIssueComments(issue_number),

  addSubIssue: (tracker, { parent_node_id, child_node_id }: { parent_node_id: string; child_node_id: string }) =>
    tracker.addSubIssue(parent_node_id, child_node_id),
  linkIssues: (tracker, { outward_node_id, inward_node_id }: { outward_node_id: string; inward_node_id: string }) =>
    tracker.linkIssues(outward_node_id, inward_node_id),

  addToProject: (tracker, { issue_numbers }: { issue_numbers: number[] }) => tracker.addToProject(issue_numbers),
  getActiveSprint: (tracker, { board_id }: { board_id: number }) => tracker.getActiveSprint(`${board_id}`),
  assignToSprint: (tracker, { sprint_id, issue_keys }: { sprint_id: number; issue_keys: string[] }) =>
    tracker.assignToSprint(`${sprint_id}`, issue_keys),

  listIssueTrackerTeammates: (tracker) => tracker.listCollaborators(),
  discoverProjects: (tracker) => tracker.discoverProjects(),
  discoverBoards: (tracker, { project_id }: { project_id: string }) => tracker.discoverBoards(project_id),
  discoverStatuses: (tracker, { project_id }: { project_id: string }) => tracker.discoverStatuses(project_id),
}
