import type { DispatchBoardState, DispatchCapacity, DispatchDirective } from '../../dispatch'
import { command, request, subscription } from '../member'

export const dispatchMembers = {
  'dispatch.reportBoardState': command<[state: DispatchBoardState]>(),
  'dispatch.reportCapacity': command<[capacity: DispatchCapacity]>(),
  'dispatch.requestDispatch': request<
    [issue: { issueNumber: number; title: string; role: string }],
    { success: boolean }
  >(),
  'dispatch.requestUnqueue': request<[issueNumber: number], { success: boolean }>(),
  'dispatch.onDirective': subscription<[directive: DispatchDirective]>(),
  /** The page has acted on the directive for that issue, or declined it because its reports were out of date. */
  'dispatch.clearPendingDirective': command<[issueId: string, wasDeclined?: boolean]>(),
  /** Fetch the board again now. */
  'dispatch.onTriggerFetch': subscription(),

  'board.pushSummary': command<[summary: Record<string, unknown>]>(),
  'board.pushTabState': command<[state: Record<string, unknown>]>(),
}
