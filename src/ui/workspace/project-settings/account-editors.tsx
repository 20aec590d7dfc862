import {
  type AccountProvider,
  type AccountTarget,
  GitHubCredentialForm,
  GitLabCredentialForm,
  JiraCredentialForm,
  LinearSignInForm,
  useHostAccount,
  useJiraAccount,
  useLinearSignIn,
} from '@ui/settings'
import { type ComponentType, useEffect } from 'react'

/** The form of each provider. Unmounting one ends its sign-in or its test. */
export const ACCOUNT_EDITORS: Record<AccountProvider, ComponentType<AccountTarget>> = {
  github: GitHubEditor,
  gitlab: GitLabEditor,
  jira: JiraEditor,
  linear: LinearEditor,
}

function GitHubEditor(target: AccountTarget) {
  return <GitHubCredentialForm {...useHostAccount('github', target)} />
}

function GitLabEditor(target: AccountTarget) {
  return <GitLabCredentialForm {...useHostAccount('gitlab', target)} />
}

function JiraEditor(target: AccountTarget) {
  return <JiraCredentialForm account={useJiraAccount(target)} />
}

function LinearEditor({ credentialKey, onConnected }: AccountTarget) {
  const signIn = useLinearSignIn(onConnected)
  // biome-ignore lint/correctness/useExhaustiveDependencies: choosing the scope starts the sign-in once.
  useEffect(() => void signIn.start(credentialKey), [credentialKey])
  return <LinearSignInForm signIn={signIn} credentialKey={credentialKey} />
}
