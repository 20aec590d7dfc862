import { type AgentTab, findIssue, useBoardStore } from '@ui/project'

/** The epic that a tab's issue belongs to, or that it is. */
export function useEpicOfTab({ dispatchedIssueNumber = '' }: AgentTab): number | undefined {
  return useBoardStore((board) => {
    const issue = findIssue(board, dispatchedIssueNumber)?.item
    return issue?.parent_number || (issue?.issuetype === 'Epic' ? issue.number : undefined)
  })
}
