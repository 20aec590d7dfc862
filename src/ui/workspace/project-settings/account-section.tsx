import { Anchor, Button, Group } from '@mantine/core'
import { ACCOUNT_NAMES, type AccountProvider, displayHost, type StoredAccounts } from '@ui/settings'
import { Check } from 'lucide-react'
import { useState } from 'react'
import { ACCOUNT_EDITORS } from './account-editors'
import styles from './project-settings.module.css'
import { type Scope, scopedCredentialKey } from './providers'

interface Props {
  provider: AccountProvider
  projectId: string
  accounts: StoredAccounts
}

/** One provider's account. While it is being edited, reloads of the stored accounts leave it alone. */
export function AccountSection({ provider, projectId, accounts }: Props) {
  const [editing, setEditing] = useState<Scope | 'choosing-scope'>()
  const ownKey = scopedCredentialKey(provider, 'project', projectId)
  const [own, shared] = [accounts.providers[ownKey], accounts.providers[provider]]
  const active = editing ? undefined : [own, shared].find((account) => account?.token)
  const isMissing = !editing && !active
  const label = ACCOUNT_NAMES[provider]
  const Editor = ACCOUNT_EDITORS[provider]

  async function finish() {
    await accounts.reload()
    setEditing(undefined)
  }

  return (
    <section aria-label={label} className={styles.account}>
      <header>
        <div>
          <div className={styles.name}>
            <h4>{label}</h4>
            {active && (
              <span className={styles.status}>
                <Check size={14} aria-hidden />
                {active === own ? 'Project credentials' : active.username || 'Signed in'}
              </span>
            )}
          </div>
          {active && <p>{displayHost(provider, active.baseUrl)}</p>}
          {isMissing && provider === 'github' && <p>Connect to push branches and open pull/merge requests.</p>}
        </div>
        {active && (
          <Anchor
            component="button"
            size="xs"
            onClick={() => (active === own ? accounts.disconnect(ownKey) : setEditing('project'))}
          >
            {active === own ? 'Disconnect' : 'Use a different account for this project'}
          </Anchor>
        )}
        {!active && (
          <Button
            size="compact-sm"
            variant={editing ? 'subtle' : 'default'}
            color="gray"
            onClick={() => setEditing(editing ? undefined : 'choosing-scope')}
          >
            {editing ? 'Cancel' : 'Sign In'}
          </Button>
        )}
      </header>
      {editing === 'choosing-scope' && (
        <Group grow gap="sm">
          <Button variant="default" onClick={() => setEditing('global')}>
            For all projects
          </Button>
          <Button variant="default" onClick={() => setEditing('project')}>
            For this project
          </Button>
        </Group>
      )}
      {(editing === 'global' || editing === 'project') && (
        <Editor
          credentialKey={scopedCredentialKey(provider, editing, projectId)}
          prefill={own ?? shared}
          onConnected={finish}
        />
      )}
    </section>
  )
}
