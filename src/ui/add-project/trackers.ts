import type { TrackerKind } from '@shared/issues'
import { REMOTE_TRACKERS, type RemoteTrackerKind, TRACKERS } from '@shared/trackers'
import type { Accounts } from './accounts'

/** The issue tracker of a new project. */
export type TrackerPreference = TrackerKind

interface TrackerChoice {
  value: TrackerPreference
  label: string
  /** The reason why it can't be chosen yet, and the account that it needs. */
  missing?: { hint: string; account: RemoteTrackerKind }
}

export function trackerChoices(accounts: Accounts): TrackerChoice[] {
  const remote = REMOTE_TRACKERS.map((value): TrackerChoice => {
    // Without GitHub, no other account helps.
    const account = accounts.github ? value : 'github'
    const hint = `Connect to ${TRACKERS[account].name} ${account === value ? 'to enable' : 'first'}`
    const label = value === 'github' ? 'GitHub Projects' : TRACKERS[value].name
    return { value, label, missing: accounts[account] ? undefined : { hint, account } }
  })
  return [{ value: 'local', label: 'Local (built-in)' }, ...remote]
}
