/*
 * Turns the typed host, application ID and token into one of two ways to connect: a tested token
 * or a device-flow sign-in. Both use the base URL and application derived anew at each render. The
 * token path stores through `useTokenTest`. In the sign-in path `start` has to come before `poll`,
 * because it leaves the host and the abort signal in `started`.
 */
import { AuthMethod, CredentialService } from '@shared/schema/havrindel/v1/credential_pb'
import { callsOf } from '@ui/shell'
import { useRef, useState } from 'react'
import { baseUrlOf, displayHost, type HostProvider } from './hosts'
import { pollDeviceFlow } from './poll-device-flow'
import { useAttempt } from './use-attempt'
import type { DeviceFlow } from './use-device-flow'
import { type AccountTarget, useTokenTest } from './use-token-test'

const calls = callsOf(CredentialService)

/**
 * The fields and operations of a GitHub or GitLab form, as its props. A sign-in goes on while the form is hidden, and
 * ends with the component that holds this state.
 */
export function useHostAccount(provider: HostProvider, target: AccountTarget) {
  const { credentialKey, prefill, onConnected } = target
  const [token, setToken] = useState('')
  const [typedHost, setHost] = useState<string>()
  const [typedApplicationId, setApplicationId] = useState<string>()
  // `undefined` means untouched. A host that the user has emptied stays empty instead of falling
  // back to the prefill, and then counts as the public host.
  const host = typedHost ?? displayHost(provider, prefill?.baseUrl)
  const applicationId = typedApplicationId ?? prefill?.applicationId ?? ''
  const baseUrl = baseUrlOf(provider, host)
  // The field is hidden for the public host, where Ivra's own application is used.
  const application = baseUrl && applicationId.trim()

  const { test, reset, ...testState } = useTokenTest(target)
  async function testToken() {
    // Another `test` would abort the one still running.
    if (token.trim() === '' || testState.isTesting) return
    const candidate = { token: token.trim(), baseUrl, authMethod: AuthMethod.PAT, applicationId: application }
    if (await test(candidate)) setToken('')
  }

  const signIn = useAttempt()
  const started = useRef<{ host: string; signal: AbortSignal }>(undefined)
  const deviceFlow: DeviceFlow = {
    async start() {
      const signal = signIn.begin()
      const { flow } = await calls.startOAuthFlow({
        provider,
        credentialKey,
        host: baseUrl,
        applicationId: application,
      })
      if (flow.case !== 'githubDeviceFlow' && flow.case !== 'gitlabDeviceFlow') {
        throw new Error('Unexpected response from startOAuthFlow')
      }
      // If a newer start or unmounting aborted this one while the service was answering, its late
      // answer must not replace the entry that `poll` reads.
      if (!signal.aborted) started.current = { host: flow.value.host, signal }
      return flow.value
    },
    async poll({ deviceCode, interval }, formSignal) {
      // Without a recorded start the signal is already aborted, so `pollDeviceFlow` reports a
      // cancelled flow without asking the service.
      const { host, signal = AbortSignal.abort() } = started.current ?? {}
      const result = await pollDeviceFlow(
        { provider, credentialKey, code: deviceCode, host, applicationId: application },
        { intervalSeconds: interval, signal: AbortSignal.any([formSignal, signal]) },
      )
      if (result.success) await onConnected()
      return result
    },
  }

  return {
    ...testState,
    token,
    onTokenChange(text: string) {
      reset()
      setToken(text)
    },
    onTestConnection: () => void testToken(),
    host,
    onHostChange: setHost,
    applicationId,
    onApplicationIdChange: setApplicationId,
    deviceFlow,
  }
}
