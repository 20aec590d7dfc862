import { create } from '@bufbuild/protobuf'
import { callsOf, type ServiceRegistry } from '@main/core/calls/service-registry'
import {
  CredentialService,
  GetCredentialsRequestSchema,
  type ProviderCredential,
} from '@shared/schema/havrindel/v1/credential_pb'

/** The accounts by their keys: "github", or "github:repo:<project id>" for the account of one project. */
export async function readStoredAccounts(registry: ServiceRegistry): Promise<Record<string, ProviderCredential>> {
  const calls = callsOf(registry, CredentialService)
  return (await calls.getCredentials(create(GetCredentialsRequestSchema))).credentials?.providers ?? {}
}
