import type { MessageInitShape } from '@bufbuild/protobuf'
import {
  type CompleteOAuthFlowRequestSchema,
  type CompleteOAuthFlowResponse,
  CredentialService,
} from '@shared/schema/havrindel/v1/credential_pb'
import { callsOf } from '@ui/shell'

const calls = callsOf(CredentialService)

interface Poll {
  /** The pause that the service asks for between two polls. It is never shorter than five seconds. */
  intervalSeconds: number
  signal: AbortSignal
}

/** Asks until the user has confirmed the code on the service's page, or the service has refused it. */
export async function pollDeviceFlow(
  request: MessageInitShape<typeof CompleteOAuthFlowRequestSchema>,
  { intervalSeconds, signal }: Poll,
): Promise<Pick<CompleteOAuthFlowResponse, 'success' | 'message' | 'credential'>> {
  let interval = Math.max(intervalSeconds, 5) * 1000
  while (!signal.aborted) {
    await wait(interval)
    if (signal.aborted) break
    const answer = await calls.completeOAuthFlow(request)
    const message = answer.message.toLowerCase()
    const isSlower = message.includes('slow_down')
    if (answer.success || !(isSlower || message.includes('authorization_pending'))) return answer
    // From now on, not only for the next poll.
    if (isSlower) interval += 5000
  }
  return { success: false, message: 'OAuth flow cancelled' }
}

const wait = (milliseconds: number) => new Promise<void>((resolve) => setTimeout(resolve, milliseconds))
