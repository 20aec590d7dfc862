/*
 * Connects an account of GitHub or GitLab, by the device flow or by a token, with one form for
 * both. What differs between them sits in a constant per service, and two thin wrappers choose it.
 * The caller holds the token, host and application ID; the form keeps only whether the user asked
 * for the token view. The visible view is derived from that and from the state of the sign-in,
 * then reported to the caller. A connected account replaces the whole form.
 */
import { Anchor, Button, Loader, PasswordInput, TextInput } from '@mantine/core'
import { Banner } from '@ui/shell'
import { type FormEvent, type ReactNode, useEffect, useState } from 'react'
import { ConnectedAccount } from './connected-account'
import styles from './credentials.module.css'
import { BackLink, DeviceFlowSteps } from './device-flow-steps'
import { explainSignInError, explainTestFailure } from './explain-refusal'
import { baseUrlOf, type HostProvider, PUBLIC_HOSTS } from './hosts'
import type { TestResult } from './store-tested-credential'
import { type DeviceFlow, useDeviceFlow } from './use-device-flow'

interface Props {
  token: string
  onTokenChange: (token: string) => void
  onTokenBlur?: () => void
  onTestConnection: () => void
  isTesting: boolean
  testResult?: TestResult

  /** The connected account's way of signing in, if there is one. */
  activeAuthMethod?: 'pat' | 'oauth'
  username?: string
  accountId?: string
  onDisconnect?: () => void

  host: string
  onHostChange: (host: string) => void
  /** Of the OAuth application that a self-hosted server needs. */
  applicationId: string
  onApplicationIdChange: (applicationId: string) => void
  deviceFlow: DeviceFlow
  /**
   * Called after the first render and then whenever the view changes. A callback with a new
   * identity is called again too, so it should be stable.
   */
  onViewChange?: (view: 'choose' | 'pat' | 'oauth') => void
}

/**
 * All that the form needs to know of a service; a new one takes another constant and a wrapper.
 */
interface Service {
  provider: HostProvider
  name: string
  tokenPlaceholder: string
  tokenHint: ReactNode
  explainTestFailure(message: string): string
}

const GITHUB: Service = {
  provider: 'github',
  name: 'GitHub',
  tokenPlaceholder: `ghp_${'x'.repeat(36)}`,
  tokenHint: (
    <>
      Requires a classic PAT with scopes: <b>repo</b>, <b>project</b>, <b>read:org</b>, <b>workflow</b>.
    </>
  ),
  explainTestFailure,
}

/**
 * Its placeholder and hint follow GitLab's tokens, while the layout and the steps are shared with
 * GitHub.
 */
const GITLAB: Service = {
  provider: 'gitlab',
  name: 'GitLab',
  tokenPlaceholder: `glpat-${'x'.repeat(20)}`,
  tokenHint: (
    <>
      Create a token with <b>api</b> scope. PAT is recommended for self-hosted instances older than GitLab 15.9 (which
      lack device flow support).
    </>
  ),
  // Messages of a failed test are shown as they come, without the rewording that GitHub's get.
  explainTestFailure: (message) => message,
}

/**
 * `service` comes after the spread props, so a caller cannot override it.
 */
export const GitHubCredentialForm = (props: Props) => <HostCredentialForm {...props} service={GITHUB} />
export const GitLabCredentialForm = (props: Props) => <HostCredentialForm {...props} service={GITLAB} />

/** Connects an account by the device flow or by a token. `useHostAccount` gives the props that store and ask. */
function HostCredentialForm(props: Props & { service: Service }) {
  const { service, activeAuthMethod, host, applicationId, onViewChange } = props
  const { run, start, cancel } = useDeviceFlow(props.deviceFlow)
  // Only the wish for the token view is stored. Everything else about the view follows from the
  // run, so the two cannot contradict each other.
  const [usesToken, setUsesToken] = useState(false)
  useEffect(() => {
    // After a disconnect the form begins with the choice again, even if the account was connected
    // by a token.
    if (!activeAuthMethod) setUsesToken(false)
  }, [activeAuthMethod])
  // A run in progress wins over the token view. After a failed or cancelled run it is idle again,
  // which leads back to "choose", where an error is shown.
  const view = run.kind !== 'idle' ? 'oauth' : usesToken ? 'pat' : 'choose'
  useEffect(() => void onViewChange?.(view), [view, onViewChange])

  // Must stay below the hooks, since React needs the same hooks in the same order on each render.
  if (activeAuthMethod) {
    const via = activeAuthMethod === 'oauth' ? `${service.name} OAuth` : 'Personal Access Token'
    return <ConnectedAccount {...props} via={via} />
  }

  // No base URL means the service's public host, which needs no application ID.
  const isPublicHost = baseUrlOf(service.provider, host) === undefined
  const isIdle = run.kind === 'idle'
  // The error exists only on an idle run; it also turns the button's label into "Try again".
  const signInError = isIdle ? run.error : undefined

  function showToken() {
    cancel()
    setUsesToken(true)
  }
  // Serves both the Test button and Enter in a field. With a blank token the button is disabled,
  // and browsers then do not submit on Enter either. The default is prevented so that the page
  // does not reload.
  function submit(event: FormEvent) {
    event.preventDefault()
    props.onTestConnection()
  }
  // The token is the caller's, so hiding the field alone would keep it; it is emptied before the
  // choice returns.
  function leaveToken() {
    props.onTokenChange('')
    setUsesToken(false)
  }

  // The host and the application ID are locked while a sign-in runs, so that the fields keep
  // showing the values it was started with. The ID field is also hidden in the token view, where
  // no OAuth application is involved.
  return (
    <form className={styles.form} onSubmit={submit}>
      <TextInput
        label="Host"
        placeholder={PUBLIC_HOSTS[service.provider]}
        spellCheck={false}
        disabled={!isIdle}
        value={host}
        onChange={(event) => props.onHostChange(event.currentTarget.value)}
      />
      {!isPublicHost && !usesToken && (
        <TextInput
          label="Application ID"
          description="Provided by your instance administrator"
          spellCheck={false}
          disabled={!isIdle}
          value={applicationId}
          onChange={(event) => props.onApplicationIdChange(event.currentTarget.value)}
        />
      )}

      {run.kind === 'starting' && <Loader size="sm" mx="auto" aria-label="Starting the sign-in" />}
      {run.kind === 'waiting' && <DeviceFlowSteps info={run.info} onCancel={cancel} />}
      {view === 'pat' && (
        <>
          <TokenView {...props} />
          <BackLink onClick={leaveToken} />
        </>
      )}
      {view === 'choose' && (
        <>
          {signInError && <Banner tone="danger">{explainSignInError(signInError)}</Banner>}
          <Button fullWidth disabled={!isPublicHost && applicationId.trim() === ''} onClick={start}>
            {signInError ? 'Try again' : `Sign in with ${service.name}`}
          </Button>
          <Anchor component="button" type="button" onClick={showToken}>
            Use a Personal Access Token instead
          </Anchor>
        </>
      )}
    </form>
  )
}

/**
 * The Test button has the submit type and no click handler: it works through the form around it,
 * so this view must be rendered inside one. The field takes the focus as soon as the view opens.
 */
function TokenView(props: Props & { service: Service }) {
  const { service, token, testResult } = props
  return (
    <>
      {testResult && !testResult.success && (
        <Banner tone="danger">{service.explainTestFailure(testResult.message)}</Banner>
      )}
      <PasswordInput
        label="Personal access token"
        description={service.tokenHint}
        inputWrapperOrder={['label', 'input', 'description']}
        placeholder={service.tokenPlaceholder}
        value={token}
        onChange={(event) => props.onTokenChange(event.currentTarget.value)}
        onBlur={props.onTokenBlur}
        autoComplete="off"
        autoFocus
        rightSectionWidth={56}
        rightSection={
          <Button
            type="submit"
            size="compact-sm"
            variant="light"
            disabled={token.trim() === ''}
            loading={props.isTesting}
          >
            Test
          </Button>
        }
      />
    </>
  )
}
