import { Code, SegmentedControl, Text, TextInput } from '@mantine/core'
import { displayNameOf } from '@shared/display-name'
import { PermissionsPreview } from '@ui/settings'
import { type ReactNode, useState } from 'react'
import type { Accounts } from './accounts'
import styles from './add-project.module.css'
import { TargetDirectory } from './destination'
import { joinPathSegment, slugifyDirectoryName } from './directory-names'
import { FirstCommitNote } from './first-commit-note'
import { focusOnEntry } from './focus-on-entry'
import { FormCard } from './form-card'
import { addProject, initializeRepository, type OpenProject } from './projects'
import { TrackerSelect } from './tracker-select'
import type { TrackerPreference } from './trackers'
import { useNewDirectory } from './use-new-directory'

interface Props {
  directory: string
  isEmpty: boolean
  accounts: Accounts
  onOpen: OpenProject
  onFailure: (message: string) => void
  onBack: () => void
}

/** Makes a project of a directory that is no git repository, or of a new one in it. */
export function PlainDirectoryView({ directory, isEmpty, accounts, onOpen, onFailure, onBack }: Props) {
  const [name, setName] = useState(isEmpty ? displayNameOf(directory) : '')
  const [inSubdirectory, setInSubdirectory] = useState(!isEmpty)
  const [mergePermissions, setMergePermissions] = useState(true)
  const [tracker, setTracker] = useState<TrackerPreference>('local')

  const subdirectory = inSubdirectory ? slugifyDirectoryName(name) : ''
  const target = subdirectory ? joinPathSegment(directory, subdirectory) : directory
  const { busy, isTaken, submit } = useNewDirectory(subdirectory && target, onFailure)
  const isNamed = name.trim() !== ''
  // Otherwise all that the chosen directory holds would be committed, not a new project in it.
  const lacksLetters = isNamed && inSubdirectory && subdirectory === ''

  const create = () =>
    submit(async () => {
      await initializeRepository(target, 'Failed to set up project')
      await addProject({ directory: target, name: name.trim(), tracker, mergePermissions }, onOpen)
    })

  return (
    <FormCard
      title="New project"
      onBack={busy ? undefined : onBack}
      action={{ label: 'Open', disabled: !isNamed || lacksLetters || isTaken, busy, run: create }}
    >
      <Row label="Name">
        <TextInput
          aria-label="Project name"
          placeholder="Project name"
          size="md"
          ref={focusOnEntry}
          value={name}
          onChange={(event) => setName(event.currentTarget.value)}
        />
        <TargetDirectory
          path={target}
          conflict={
            (isTaken && 'That directory already exists. Choose a different name.') ||
            (lacksLetters && 'The new directory is named by letters from a to z and digits. Add some to the name.')
          }
        />
      </Row>
      {!isEmpty && (
        <Row label="Subdirectory">
          <YesOrNo label="Subdirectory" value={inSubdirectory} onChange={setInSubdirectory} />
          {inSubdirectory && (
            <Text size="xs" c="dimmed">
              The project starts empty, in a new folder. “No” makes the chosen folder, with its files, the project.
            </Text>
          )}
        </Row>
      )}
      {!isEmpty && !inSubdirectory && <FirstCommitNote />}
      <Row label="Permissions">
        <PermissionsPreview
          explanation={
            <>
              Pre-approve common commands like <Code>git</Code> and <Code>npm</Code>.
            </>
          }
        >
          <YesOrNo label="Permissions" value={mergePermissions} onChange={setMergePermissions} />
        </PermissionsPreview>
      </Row>
      <Row label="Tracker">
        <TrackerSelect accounts={accounts} value={tracker} onChange={setTracker} />
      </Row>
    </FormCard>
  )
}

function Row({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div className={styles.row}>
      <Text>{label}</Text>
      <div>{children}</div>
    </div>
  )
}

function YesOrNo({ label, value, onChange }: { label: string; value: boolean; onChange: (value: boolean) => void }) {
  return (
    <SegmentedControl
      aria-label={label}
      style={{ alignSelf: 'start' }}
      data={['Yes', 'No']}
      value={value ? 'Yes' : 'No'}
      onChange={(chosen) => onChange(chosen === 'Yes')}
    />
  )
}
