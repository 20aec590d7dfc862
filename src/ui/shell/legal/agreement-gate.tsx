import { Anchor, Button, Checkbox, Text, Title } from '@mantine/core'
import { errorMessageOf } from '@shared/error-message'
import { type GetLegalDocumentsResponse, LegalService } from '@shared/schema/havrindel/v1/legal_pb'
import { useCallback, useEffect, useId, useState } from 'react'
import { AppIcon } from '../app-icon'
import { SetupCard, StartupCardShell } from '../startup/setup-card'
import { callsOf } from '../structured-calls'
import styles from './legal.module.css'

const calls = callsOf(LegalService)

/** Asks the user to accept the legal documents; without `onComplete` it stands in a window of its own. */
export function AgreementGate({ onComplete }: { onComplete?: () => void }) {
  const checkbox = useId()
  const [documents, setDocuments] = useState<GetLegalDocumentsResponse>()
  const [agreed, setAgreed] = useState(false)
  const [saving, setSaving] = useState(false)
  const [error, setError] = useState('')

  const load = useCallback(async () => {
    setError('')
    try {
      setDocuments(await calls.getLegalDocuments({}))
    } catch {
      setError('The legal documents could not be loaded.')
    }
  }, [])
  useEffect(() => void load(), [load])

  async function accept() {
    setSaving(true)
    setError('')
    try {
      const { success } = await calls.acceptLegalAgreement({ hash: documents?.currentHash })
      if (success) return complete()
      setError('Failed to save agreement')
    } catch (reason) {
      const why = errorMessageOf(reason)
      setError(`Your agreement could not be saved: ${why}`)
    }
    setSaving(false)
  }

  function complete() {
    if (onComplete) return onComplete()
    WindowBridge.gate.continue()
    WindowBridge.windowControls.close()
  }

  if (!documents && !error) return <StartupCardShell />
  if (!documents) {
    return (
      <SetupCard text={error}>
        <Button onClick={load}>Try again</Button>
      </SetupCard>
    )
  }
  return (
    <SetupCard>
      <AppIcon size={96} />
      <Title order={1} mt="sm">
        {documents.acceptedBefore ? 'Welcome Back' : 'Welcome to Ivra'}
      </Title>
      <Text c="dimmed" size="md">
        Please accept the {documents.acceptedBefore ? 'updated terms' : 'terms'} to continue.
      </Text>
      <label htmlFor={checkbox} className={styles.agreement} data-saving={saving || undefined}>
        <Checkbox
          id={checkbox}
          checked={agreed}
          disabled={saving}
          onChange={(event) => setAgreed(event.currentTarget.checked)}
        />
        <span>
          I've read and agree to the <DocumentLink name="terms">Terms of Service</DocumentLink> and{' '}
          <DocumentLink name="privacy">Privacy Policy/Notice at Collection (California Residents)</DocumentLink>
        </span>
      </label>
      {error && (
        <Text c="var(--mantine-color-error)" role="alert">
          {error}
        </Text>
      )}
      <Button size="md" fullWidth disabled={!agreed} loading={saving} onClick={accept}>
        Accept &amp; Continue
      </Button>
    </SetupCard>
  )
}

function DocumentLink({ name, children }: { name: string; children: string }) {
  return (
    <Anchor
      href={`#/legal/${name}`}
      underline="always"
      onClick={(event) => {
        event.preventDefault()
        void WindowBridge.openLegalDocument(name)
      }}
    >
      {children}
    </Anchor>
  )
}
