import { create } from '@bufbuild/protobuf'
import { callsOf, type ServiceRegistry } from '@main/core/calls/service-registry'
import { git } from '@main/integrations'
import { CredentialService, GetCredentialsRequestSchema } from '@shared/schema/havrindel/v1/credential_pb'

/** The user's name at the first of the connected services that told one; otherwise empty. */
export async function readAccountUsername(registry: ServiceRegistry): Promise<string> {
  try {
    const { credentials } = await callsOf(registry, CredentialService).getCredentials(
      create(GetCredentialsRequestSchema),
    )
    return Object.values(credentials?.providers ?? {}).find(({ username }) => username)?.username ?? ''
  } catch {
    return ''
  }
}

export async function readGitUserName(directory: string): Promise<string> {
  return git(directory, ['config', 'user.name']).then(
    ({ stdout }) => stdout.trim(),
    () => '',
  )
}
