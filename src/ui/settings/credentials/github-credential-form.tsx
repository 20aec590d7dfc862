/*
 * Connects a GitHub account by a token or, if the caller offers it, by the device flow. The caller
 * owns the token, the host and the application ID and gets every edit through callbacks; only the
 * chosen view and the run of the sign-in live here. The run's kind decides first what is visible,
 * and the chosen view counts only while it is idle. Once an account is connected, the form gives
 * way to a summary, or to nothing in the compact layout.
 */
import { Anchor, Button, Loader, PasswordInput, Text, TextInput } from '@mantine/core'
import { Banner } from '@ui/shell'
import { useEffect, useState } from 'react'
import { ConnectedAccount } from './connected-account'
import styles from './credentials.module.css'
import { BackLink, DeviceFlowSteps } from './device-flow-steps'
import { GITHUB_HOST, githubBaseUrl } from './github-host'
import { type DeviceFlow, useDeviceFlow } from './use-device-flow'

/**
 * "choose" offers both ways, "pat" is the token field, and "oauth" covers the sign-in including
 * its failure.
 */
export type GitHubFormView = 'choose' | 'pat' | 'oauth'

interface Props {
  token: string
  onTokenChange: (token: string) => void
  onTokenBlur?: () => void
  onTestConnection: () => void
  isTesting: boolean
  testResult?: { success: boolean; message: string } | null

  /** How the account is connected, if it is. */
  activeAuthMethod?: 'pat' | 'oauth'
  username?: string
  accountId?: string
  onDisconnect?: () => void

  host?: string
  onHostChange: (host: string) => void
  /** Of the OAuth application that another host needs. */
  applicationId?: string
  onApplicationIdChange?: (applicationId: string) => void

  /** Offers to sign in on GitHub's page; without it only a token can be given. */
  deviceFlow?: DeviceFlow
  /** The user left the token's view. */
  onCancelPat?: () => void
  onViewChange?: (view: GitHubFormView) => void

  /** The compact layout: the host shows connected accounts itself. */
  section?: boolean
  encryptionAvailable?: boolean
}

/** Connects an account of GitHub; whatever is stored or asked for is the caller's. */
export function GitHubCredentialForm(props: Props) {
  // A missing host counts as the public GitHub, and a missing application ID as blank, which
  // blocks the sign-in on any other host.
  const { token, activeAuthMethod, host = GITHUB_HOST, applicationId = '', deviceFlow, onViewChange } = props
  const { run, start, cancel } = useDeviceFlow(deviceFlow)
  const [chosen, setChosen] = useState<GitHubFormView>('choose')

  // Sets the view and tells the caller in one step; views derived further down, such as the one
  // for an error, are not reported.
  function choose(view: GitHubFormView) {
    setChosen(view)
    onViewChange?.(view)
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: only a disconnected account leads back to the choice.
  useEffect(() => {
    // Also runs on mount, so a caller without an account is told "choose" right away. The effect
    // must depend on the method alone: `choose` is new on each render and would otherwise reset
    // the view each time.
    if (!activeAuthMethod) choose('choose')
  }, [activeAuthMethod])

  // An OAuth account counts as connected only when the run is idle again, so the steps stay up
  // until the sign-in has ended. A token account also needs a token: if the caller empties it, the
  // form returns although the method is still "pat".
  const isConnected = activeAuthMethod === 'oauth' ? run.kind === 'idle' : activeAuthMethod === 'pat' && token !== ''
  if (isConnected) {
    if (props.section) return null
    const via = activeAuthMethod === 'oauth' ? 'GitHub OAuth' : 'Personal Access Token'
    return (
      <div className={styles.form}>
        <EncryptionWarning {...props} />
        <ConnectedAccount {...props} host={host} via={via} />
      </div>
    )
  }

  // Judged by the host after trimming, lowercasing and removing the scheme and trailing slashes: "
  // GitHub.com/ " is public, "git.example" is not.
  const isPublicHost = githubBaseUrl(host) === undefined
  // Another host needs the ID of its own OAuth application. With "git.example" and a blank ID the
  // button is disabled; on the public host the field is not even shown.
  const isSignInBlocked = !isPublicHost && applicationId.trim() === ''
  const isIdle = run.kind === 'idle'
  const signInError = isIdle ? run.error : undefined
  // An error wins over the choice, so that its banner comes with "Try again" and without the link
  // to the token view. Without a device flow only the token view remains, whatever was chosen.
  const view = signInError ? 'oauth' : deviceFlow ? chosen : 'pat'

  // The view changes before the run starts, so the caller hears of it without waiting for an
  // answer.
  function signIn() {
    choose('oauth')
    void start()
  }
  // Ends the run before the view changes, since the steps are shown by the run's kind and would
  // stay up if only the view were reset.
  function cancelSignIn() {
    cancel()
    choose('choose')
  }
  // Empties the caller's token as well, so that an abandoned one is not left behind in the field.
  function leaveToken() {
    props.onTokenChange('')
    props.onCancelPat?.()
    choose('choose')
  }

  // Pressing Enter in a field must not make the browser submit and reload the page. A test starts
  // only from the click on its button.
  return (
    <form className={styles.form} onSubmit={(event) => event.preventDefault()}>
      <TextInput
        label="Host"
        placeholder={GITHUB_HOST}
        value={host}
        onChange={(event) => props.onHostChange(event.currentTarget.value)}
      />
      {deviceFlow && !isPublicHost && (
        <TextInput
          label="Application ID"
          description="Provided by your instance administrator"
          value={applicationId}
          onChange={(event) => props.onApplicationIdChange?.(event.currentTarget.value)}
        />
      )}
      <EncryptionWarning {...props} />

      {run.kind === 'starting' && <Loader size="sm" mx="auto" />}
      {run.kind === 'waiting' && <DeviceFlowSteps info={run.info} onCancel={cancelSignIn} />}
      {isIdle && view === 'pat' && <TokenView {...props} />}
      {isIdle && view === 'pat' && deviceFlow && <BackLink onClick={leaveToken} />}
      {signInError && <Banner tone="danger">{signInError}</Banner>}
      {isIdle && view !== 'pat' && (
        <Button fullWidth disabled={isSignInBlocked} onClick={signIn}>
          {signInError ? 'Try again' : 'Sign in with GitHub'}
        </Button>
      )}
      {isIdle && view === 'choose' && (
        <Anchor component="button" type="button" onClick={() => choose('pat')}>
          Use a Personal Access Token instead
        </Anchor>
      )}
    </form>
  )
}

/**
 * A banner appears only for a failed test; a success shows nothing here. The test button is
 * disabled while the token is blank, and blanks around the text do not count.
 */
function TokenView({ token, onTokenChange, onTokenBlur, onTestConnection, isTesting, testResult }: Props) {
  return (
    <>
      {testResult && !testResult.success && <Banner tone="danger">{explain(testResult.message)}</Banner>}
      <PasswordInput
        label="Personal access token"
        description={<PatScopeHint />}
        inputWrapperOrder={['label', 'input', 'description']}
        placeholder={`ghp_${'x'.repeat(36)}`}
        value={token}
        onChange={(event) => onTokenChange(event.currentTarget.value)}
        onBlur={onTokenBlur}
        autoComplete="off"
        rightSectionWidth={56}
        rightSection={
          <Button
            size="compact-sm"
            variant="light"
            disabled={token.trim() === ''}
            loading={isTesting}
            onClick={onTestConnection}
          >
            Test
          </Button>
        }
      />
    </>
  )
}

/** GitHub refuses the token. */
const explain = (message: string) =>
  message.includes('401') ? 'Connection failed. Check your credentials and try again.' : message

/**
 * `span` and `inherit` let the text sit inside the field's description and take on its style.
 */
function PatScopeHint() {
  return (
    <Text span inherit>
      Requires a classic PAT with scopes: <b>repo</b>, <b>project</b>, <b>read:org</b>.
    </Text>
  )
}

/**
 * A missing flag counts as available, so callers that do not pass it get no warning. The compact
 * layout leaves the warning out as well.
 */
function EncryptionWarning({ section, encryptionAvailable = true }: Pick<Props, 'section' | 'encryptionAvailable'>) {
  if (section || encryptionAvailable) return null
  return (
    <Banner tone="warning">
      OS keychain is not available (app is not code-signed). Credentials will be stored with fallback encryption that is
      tied to this machine. For production use, install a code-signed build.
    </Banner>
  )
}
