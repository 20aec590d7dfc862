/*
 * Offers to allow the recommended permissions for a repository that is set up already, then opens
 * it as a project. Both steps run as one submission, during which there is no way back, and a
 * failure goes to onFailure.
 */
import { displayNameOf } from '@shared/display-name'
import { useState } from 'react'
import { TargetDirectory } from './destination'
import { FormCard } from './form-card'
import { PermissionsCheckbox } from './permissions'
import { type OpenProject, openConfiguredProject } from './projects'
import { useSubmission } from './use-submission'

interface Props {
  directory: string
  onOpen: OpenProject
  onFailure: (message: string) => void
  onBack: () => void
}

/** Asks about permissions for a repository that somebody else, or the user on another computer, has set up for Ivra. */
export function ConfiguredView({ directory, onOpen, onFailure, onBack }: Props) {
  const [mergePermissions, setMergePermissions] = useState(true)
  const { busy, submit } = useSubmission(onFailure)

  const open = () =>
    submit(async () => {
      // Written before opening, because opening can replace this view. If it fails, the project is
      // not opened. With the box cleared, the permissions stay as they are.
      if (mergePermissions) await WindowBridge.permissions.allowRecommended(directory)
      await openConfiguredProject(directory, onOpen)
    })

  return (
    <FormCard
      title={displayNameOf(directory)}
      text="This repository is set up for Ivra already. With the default permissions, agents need not ask you before each git command."
      onBack={busy ? undefined : onBack}
      action={{ label: 'Open Project', busy, run: open }}
    >
      <TargetDirectory path={directory} />
      <PermissionsCheckbox merge={mergePermissions} onChange={setMergePermissions} file="settings.local.json" />
    </FormCard>
  )
}
