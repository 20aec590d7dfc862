import { displayNameOf } from '@shared/display-name'
import { useState } from 'react'
import type { Accounts } from './accounts'
import { TargetDirectory } from './destination'
import { FirstCommitNote } from './first-commit-note'
import { FormCard } from './form-card'
import { PermissionsCheckbox } from './permissions'
import { addProject, initializeRepository, type OpenProject } from './projects'
import { TrackerSelect } from './tracker-select'
import type { TrackerPreference } from './trackers'
import { useSubmission } from './use-submission'

interface Props {
  directory: string
  needsFirstCommit: boolean
  hasOrigin: boolean
  /** Empty when the default branch is checked out. */
  featureBranch: string
  accounts: Accounts
  onOpen: OpenProject
  onFailure: (message: string) => void
  onBack: () => void
}

const PUSH_NOTE = ' The commit is also pushed to origin, unless the branch has other unpushed commits.'
const UNPUSHED_NOTE = ' Nothing is pushed to origin.'

/** Asks before Ivra writes its configuration into a repository. */
export function RepositoryView(props: Props) {
  const { directory, needsFirstCommit, hasOrigin, featureBranch, accounts, onOpen, onFailure, onBack } = props
  const name = displayNameOf(directory)
  const [mergePermissions, setMergePermissions] = useState(true)
  const [tracker, setTracker] = useState<TrackerPreference>('local')
  const { busy, submit } = useSubmission(onFailure)

  const place = featureBranch ? `this repository, on the branch "${featureBranch}"` : 'this repository'
  const note = !hasOrigin ? '' : needsFirstCommit ? UNPUSHED_NOTE : PUSH_NOTE

  const add = () =>
    submit(async () => {
      if (needsFirstCommit) await initializeRepository(directory, 'Failed to create initial commit')
      await addProject({ directory, name, tracker, mergePermissions }, onOpen)
    })

  return (
    <FormCard
      title={name}
      text={`I'll add Ivra config and commit it to ${place}.${note}`}
      onBack={busy ? undefined : onBack}
      action={{ label: 'Add Project', busy, run: add }}
    >
      <TargetDirectory path={directory} />
      {needsFirstCommit && <FirstCommitNote />}
      <PermissionsCheckbox merge={mergePermissions} onChange={setMergePermissions} />
      <TrackerSelect label="Tracker" accounts={accounts} value={tracker} onChange={setTracker} />
    </FormCard>
  )
}
