import type { MessageInitShape } from '@bufbuild/protobuf'
import { CredentialService, type ProviderCredentialSchema } from '@shared/schema/havrindel/v1/credential_pb'
import { callsOf } from '@ui/shell'

const calls = callsOf(CredentialService)

export type CredentialFields = Omit<MessageInitShape<typeof ProviderCredentialSchema>, '$typeName' | '$unknown'>

export interface TestResult {
  success: boolean
  message: string
}

/**
 * Stores an account only after the service has accepted it. A refused token, an aborted test and a window that closes
 * meanwhile all leave the former account in place.
 */
export async function storeTestedCredential(
  provider: string,
  candidate: CredentialFields,
  signal: AbortSignal,
): Promise<TestResult> {
  const { success, message, username, accountId } = await calls.testConnection({ provider, candidate })
  if (success && !signal.aborted) {
    const credential = { ...candidate, username: username || candidate.username, accountId }
    await calls.setCredential({ provider, credential })
  }
  return { success, message }
}
