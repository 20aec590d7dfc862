import type { Accounts } from './accounts'

/** Where the issues of a new project live. */
export type TrackerPreference = 'local' | 'github' | 'jira' | 'linear'

interface TrackerChoice {
  value: TrackerPreference
  label: string
  /** Why it can't be chosen, and which account would change that. */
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
