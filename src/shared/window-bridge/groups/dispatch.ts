import type {
  DirectiveOutcome,
  DispatchBoardState,
  DispatchCapacity,
  DispatchDirective,
  QueueOutcome,
} from '../../dispatch'
import { command, request, subscription } from '../member'

export const dispatchMembers = {
  'dispatch.reportBoardState': command<[state: DispatchBoardState]>(),
  'dispatch.reportCapacity': command<[capacity: DispatchCapacity]>(),
  'dispatch.requestDispatch': request<[issue: { issueNumber: number; title: string; role: string }], QueueOutcome>(),
  'dispatch.requestUnqueue': request<[issueNumber: number], QueueOutcome>(),
  'dispatch.onDirective': subscription<[directive: DispatchDirective]>(),
  /** False once the issue of a directive has been taken from the queue, moved or assigned to someone else. */
  'dispatch.isStillQueued': request<[issueNumber: number, role: string], boolean>(),
  /** Reports the outcome of the directive for that issue. */
  'dispatch.clearPendingDirective': command<[issueId: string, outcome: DirectiveOutcome]>(),
  /** Fetch the board again now. */
  'dispatch.onTriggerFetch': subscription(),
  /** Why queued issues are not started; null once they can be again. */
  'dispatch.onProblem': subscription<[reason: string | null]>(),
  /** The open issues that a queued one waits for, as of the last check. */
  'dispatch.onBlockers': subscription<[issueNumber: number, blockers: number[]]>(),
  /** The issues that agents did not get done, each with what to tell the user. They wait for the user to start them. */
  'dispatch.onGivenUp': subscription<[issues: [issueNumber: number, reason: string][]]>(),

  'board.pushSummary': command<[summary: Record<string, unknown>]>(),
  'board.pushTabState': command<[state: Record<string, unknown>]>(),
}
