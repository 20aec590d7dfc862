import { errorMessageOf } from '@shared/error-message'
import { CredentialService } from '@shared/schema/havrindel/v1/credential_pb'
import { callsOf } from '@ui/shell'
import { useState } from 'react'
import { explainSignInError } from './explain-refusal'
import { useAttempt } from './use-attempt'

const calls = callsOf(CredentialService)

type OAuthCallback = Parameters<Parameters<typeof WindowBridge.onOAuthCallback>[0]>[0]

export type LinearSignIn = ReturnType<typeof useLinearSignIn>

/** A sign-in in the system browser. It waits until the browser returns, it is cancelled, or the component unmounts. */
export function useLinearSignIn(onConnected: () => Promise<void> | void) {
  const [state, setState] = useState<{ isWaiting: boolean; error?: string }>({ isWaiting: false })
  const attempt = useAttempt()
  return {
    ...state,
    async start(credentialKey: string) {
      const signal = attempt.begin()
      setState({ isWaiting: true })
      const error = await signIn(credentialKey, signal)
      if (signal.aborted) return
      if (error === undefined) await onConnected()
      setState({ isWaiting: false, error })
    },
    cancel() {
      attempt.cancel()
      setState({ isWaiting: false })
    },
  }
}

/** Answers the message of a failure. */
async function signIn(credentialKey: string, signal: AbortSignal): Promise<string | undefined> {
  // The browser can return before the start has answered with the state, so callbacks are collected from now on.
  const callbacks = new Map<string, OAuthCallback>()
  let wake = () => {}
  const stop = WindowBridge.onOAuthCallback((callback) => {
    if (callback.provider === 'linear') callbacks.set(callback.state, callback)
    wake()
  })
  signal.addEventListener('abort', () => wake())

  let failedStep = 'Failed to start OAuth'
  try {
    const { flow } = await calls.startOAuthFlow({ provider: 'linear', credentialKey })
    if (flow.case !== 'linearAuthCodeFlow') return 'Unexpected OAuth flow type'
    // Every window gets every callback; only the one with this state belongs to this sign-in.
    const state = new URL(flow.value.authorizationUrl).searchParams.get('state') ?? ''
    while (!signal.aborted && !callbacks.has(state)) await new Promise<void>((resolve) => (wake = resolve))
    const callback = callbacks.get(state)
    if (!callback || signal.aborted) return 'OAuth flow cancelled'
    if (callback.error) return explainSignInError(callback.error)

    failedStep = 'OAuth completion failed'
    const answer = await calls.completeOAuthFlow({
      provider: 'linear',
      credentialKey,
      code: `${state}:${callback.code}`,
    })
    return answer.success ? undefined : answer.message
  } catch (error) {
    return `${failedStep}: ${errorMessageOf(error)}`
  } finally {
    stop()
  }
}
