/*
 * Shows a browser sign-in whose state lives in the `signIn` hook: a click passes `credentialKey`
 * to `start`, and waiting disables the button.
 */
import { Button, Loader } from '@mantine/core'
import { Banner } from '@ui/shell'
import styles from './credentials.module.css'
import type { LinearSignIn } from './use-linear-sign-in'

export function LinearSignInForm({ signIn, credentialKey }: { signIn: LinearSignIn; credentialKey: string }) {
  const { isWaiting, error } = signIn
  // `start` drops the former error, so "Retry" appears after a failure, not while waiting.
  const idleLabel = error ? 'Retry' : 'Sign in with Linear'
  return (
    <div className={styles.form}>
      {error && <Banner tone="danger">{error}</Banner>}
      <Button
        fullWidth
        disabled={isWaiting}
        leftSection={isWaiting && <Loader size={12} />}
        onClick={() => signIn.start(credentialKey)}
      >
        {isWaiting ? 'Opening browser…' : idleLabel}
      </Button>
    </div>
  )
}
