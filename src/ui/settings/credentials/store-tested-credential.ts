import type { MessageInitShape } from '@bufbuild/protobuf'
import {
  CredentialService,
  type ProviderCredentialSchema,
  type TestConnectionResponse,
} from '@shared/schema/havrindel/v1/credential_pb'
import { callsOf } from '@ui/shell'

const calls = callsOf(CredentialService)

/**
 * Keeps an account only when it works; otherwise what was stored under its key before is there again. The service can
 * only test what is stored.
 */
export async function storeTestedCredential(
  provider: string,
  credential: MessageInitShape<typeof ProviderCredentialSchema>,
): Promise<TestConnectionResponse> {
  const { credentials } = await calls.getCredentials({})
  const former = credentials?.providers[provider]
  let works = false
  try {
    await calls.setCredential({ provider, credential })
    const result = await calls.testConnection({ provider })
    works = result.success
    return result
  } finally {
    if (!works)
      await (former ? calls.setCredential({ provider, credential: former }) : calls.deleteCredential({ provider }))
  }
}
