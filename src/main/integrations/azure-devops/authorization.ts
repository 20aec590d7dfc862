import { AuthMethod, type ProviderCredential } from '@shared/schema/havrindel/v1/credential_pb'

/** Without the second header, an expired token is redirected to a sign-in page. */
export function azureHeaders({ authMethod, token }: ProviderCredential) {
  const isOAuth = authMethod === AuthMethod.OAUTH
  return {
    Authorization: isOAuth ? `Bearer ${token}` : `Basic ${Buffer.from(`:${token}`).toString('base64')}`,
    'X-TFS-FedAuthRedirect': 'Suppress',
  }
}

/** Azure DevOps answers an expired token with status 203 and a sign-in page. */
export function azureStatusOf({ status }: { status: number }): number {
  return status === 203 ? 401 : status
}
