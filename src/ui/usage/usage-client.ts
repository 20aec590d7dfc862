import { ClaudeCostService } from '@shared/schema/havrindel/v1/claude_cost_pb'
import { callsOf } from '@ui/shell'

export const usageClient = callsOf(ClaudeCostService)

/** The service reports a failure in the response; this turns it into a rejection. */
export function orThrow<Response extends { error: string }>(response: Response): Response {
  if (response.error) throw new Error(response.error)
  return response
}
