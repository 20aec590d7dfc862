import type { Accounts } from './accounts'

/** The issue tracker of a new project. */
export type TrackerPreference = 'local' | 'github' | 'jira' | 'linear'

interface TrackerChoice {
  value: TrackerPreference
  label: string
  /** The reason why it can't be chosen yet, and the account that it needs. */
  missing?: { hint: string; account: 'github' | 'jira' | 'linear' }
}

export function trackerChoices({ github, jira, linear }: Accounts): TrackerChoice[] {
  const needing = (account: 'jira' | 'linear', name: string, connected: boolean): TrackerChoice => {
    const choice = { value: account, label: name }
    if (!github) return { ...choice, missing: { hint: 'Connect to GitHub first', account: 'github' } }
    return connected ? choice : { ...choice, missing: { hint: `Connect to ${name} to enable`, account } }
  }
  return [
    { value: 'local', label: 'Local (built-in)' },
    {
      value: 'github',
      label: 'GitHub Projects',
      missing: github ? undefined : { hint: 'Connect to GitHub to enable', account: 'github' },
    },
    needing('jira', 'Jira', jira),
    needing('linear', 'Linear', linear),
  ]
}
