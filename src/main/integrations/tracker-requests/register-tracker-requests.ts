import { logger } from '@main/core/logging/logger'
import type { WindowEndpoint } from '@main/core/window-bridge/window-endpoint'
import type { WindowBridge } from '@shared/window-bridge/members'
import { answerIssueRequests, type IssueRequestNeeds } from './issue-requests'
import { answerPullRequestRequests, type PullRequestRequestNeeds } from './pull-request-requests'

type TrackerRequestNeeds = IssueRequestNeeds & PullRequestRequestNeeds & { endpoint: WindowEndpoint }

type Params = Record<string, unknown>
type Answer = (params: Params) => Promise<unknown>

/** Answers the windows' requests to a project's tracker and source control. */
export function registerTrackerRequests(needs: TrackerRequestNeeds): void {
  const answers: WindowBridge['tracker'] = { ...answerIssueRequests(needs), ...answerPullRequestRequests(needs) }
  // The loop cannot be typed per member; `answers` above is fully type-checked.
  const endpoint = needs.endpoint as {
    handle(member: string, answer: (window: unknown, params: Params) => unknown): void
  }
  for (const [name, answer] of Object.entries(answers as unknown as Record<string, Answer>)) {
    endpoint.handle(`tracker.${name}`, async (_window, params) => {
      try {
        return await answer(params)
      } catch (error) {
        logger.error(
          params.pr_number ? 'ipc' : 'mcp',
          name,
          `failed${subjectOf(params)}: ${(error as Error).message}`,
          error,
        )
        throw error
      }
    })
  }
}

function subjectOf({ issueNumber, pr_number, provider }: Params): string {
  if (pr_number) return ` for PR ${pr_number}`
  return `${issueNumber ? ` for issue ${issueNumber}` : ''}${provider ? ` (${provider})` : ''}`
}
