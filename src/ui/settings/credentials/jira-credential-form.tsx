/*
 * Draws the Jira inputs and the test button from an `account` object that the caller holds, so the
 * form keeps no state of its own. Edits leave through `account.change` and come back as new
 * `fields`. The banner can have a fixed danger tone because a successful test leaves no
 * `testResult`.
 */
import { PasswordInput, TextInput } from '@mantine/core'
import { Banner } from '@ui/shell'
import type { ChangeEvent, KeyboardEvent } from 'react'
import styles from './credentials.module.css'
import { explainTestFailure } from './explain-refusal'
import { TestButton } from './test-button'
import type { JiraAccount, JiraFields } from './use-jira-account'

interface Props {
  account: JiraAccount
  onFieldBlur?(): void
}

export function JiraCredentialForm({ account, onFieldBlur }: Props) {
  const { fields, testResult } = account
  // Binds one input to its key: `field('email')` shows `fields.email` and reports an edit as `{
  // email: text }`, leaving the other two fields as they are.
  const field = (name: keyof JiraFields) => ({
    value: fields[name],
    spellCheck: false,
    onChange: (event: ChangeEvent<HTMLInputElement>) => account.change({ [name]: event.currentTarget.value }),
    onBlur: onFieldBlur,
    // Enter goes round the disabled button, so the `canSubmit` check inside `testConnection` is
    // what stops an incomplete or second test.
    onKeyDown: ({ key }: KeyboardEvent) => key === 'Enter' && account.testConnection(),
  })
  return (
    <div className={styles.form}>
      {testResult && <Banner tone="danger">{explainTestFailure(testResult.message)}</Banner>}
      <TextInput label="Jira Site URL" placeholder="https://your-team.atlassian.net" {...field('siteUrl')} />
      <TextInput label="Email Address" placeholder="you@example.com" {...field('email')} />
      <PasswordInput
        label="Jira API Token"
        description={
          <>
            Create an API token <b>without scopes</b>. Jira sites refuse those with scopes.
          </>
        }
        inputWrapperOrder={['label', 'input', 'description']}
        placeholder="Enter your Jira API token"
        autoComplete="off"
        {...field('token')}
      />
      <TestButton isTesting={account.isTesting} disabled={!account.canSubmit} onClick={account.testConnection} />
    </div>
  )
}
