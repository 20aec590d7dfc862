import { hostOf } from '../public-hosts'
import type { DeviceProvider } from './oauth-providers'
import { type AuthorizationServer, postOAuthRequest, type Tokens, tokensOf } from './token-endpoint'

type DeviceServer = AuthorizationServer<DeviceProvider>

/** Asks for the code that the user types on the provider's page. */
export async function requestDeviceCode(server: DeviceServer) {
  const { name, deviceCodePath, scope } = server.provider
  const { ok, status, fields } = await postOAuthRequest(server, deviceCodePath, { scope })
  if (!ok || !fields.device_code) {
    throw new Error(
      `${name} device code request failed: ${(ok && (fields.error_description || fields.error)) || status}`,
    )
  }
  return {
    deviceCode: fields.device_code,
    userCode: fields.user_code,
    verificationUri: fields.verification_uri,
    interval: Number(fields.interval) || 0,
    host: hostOf(server.root),
    message: fields.message,
  }
}

/** One poll. Without tokens it gives the reason: "authorization_pending" or "slow_down" while the user has not decided. */
export async function exchangeDeviceCode(server: DeviceServer, deviceCode: string): Promise<Tokens | string> {
  const { name, tokenPath, flow } = server.provider
  const { ok, status, fields } = await postOAuthRequest(server, tokenPath, {
    device_code: deviceCode,
    grant_type: 'urn:ietf:params:oauth:grant-type:device_code',
  })
  // GitHub sends these errors with status 200, the others with 400.
  const { error, error_description } = fields
  if (error === 'authorization_pending' || error === 'slow_down') return error
  if (error) return (flow === 'azureDevopsDeviceFlow' && error_description) || error
  if (!ok) throw new Error(`${name} token exchange failed: ${status}`)
  return tokensOf(fields) ?? `No access token received from ${name}`
}
