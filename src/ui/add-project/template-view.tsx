import { Checkbox, Text } from '@mantine/core'
import { type ProjectTemplate, TemplateService } from '@shared/schema/havrindel/v1/template_pb'
import { callsOf } from '@ui/shell'
import { useState } from 'react'
import styles from './add-project.module.css'
import { TargetDirectory } from './destination'
import { joinPathSegment, slugifyDirectoryName } from './directory-names'
import { FormCard } from './form-card'
import { PermissionsCheckbox } from './permissions'
import { addProject, initializeRepository, type OpenProject } from './projects'
import { useNewDirectory } from './use-new-directory'

interface Props {
  template: ProjectTemplate
  destination: string
  onOpen: OpenProject
  onBack: () => void
}

const calls = callsOf(TemplateService)

export function TemplateView({ template, destination, onOpen, onBack }: Props) {
  const [inSubdirectory, setInSubdirectory] = useState(true)
  const [mergePermissions, setMergePermissions] = useState(true)
  const [problem, setProblem] = useState('')
  const [step, setStep] = useState('')
  /** The directory into which a failed attempt has unpacked the template. */
  const [unpacked, setUnpacked] = useState('')

  const name = inSubdirectory ? directoryNameOf(template) : ''
  const target = name ? joinPathSegment(destination, name) : destination
  // Unpacked over what is there, a template would replace its files.
  const { busy, isTaken, submit } = useNewDirectory(target === unpacked ? '' : target, setProblem)

  function create() {
    setProblem('')
    setStep('')
    void submit(async () => {
      if (target !== unpacked) {
        setStep('Downloading template…')
        await calls.scaffoldTemplate({ templateId: template.id, destinationPath: target })
        setUnpacked(target)
      }
      setStep('Initializing repository…')
      await initializeRepository(target, 'Failed to initialize repository')
      setStep('Registering project…')
      await addProject({ directory: target, mergePermissions }, onOpen)
    })
  }

  return (
    <FormCard
      title={template.name}
      text="I'll download the template, initialize a Git repository, and set up Ivra config."
      problem={problem}
      onBack={busy ? undefined : onBack}
      action={{ label: 'Set Up Project', disabled: isTaken, busy, run: create }}
    >
      <div className={styles.field}>
        <Checkbox
          label="Create in a new subdirectory"
          checked={inSubdirectory}
          disabled={busy}
          onChange={(event) => setInSubdirectory(event.currentTarget.checked)}
        />
        <TargetDirectory
          path={target}
          conflict={isTaken && 'That directory already exists. Choose a different location.'}
        />
      </div>
      <PermissionsCheckbox merge={mergePermissions} onChange={setMergePermissions} />
      {busy && step && (
        <Text c="dimmed" role="status">
          {step}
        </Text>
      )}
    </FormCard>
  )
}

function directoryNameOf({ id, name, source }: ProjectTemplate): string {
  return slugifyDirectoryName(source?.source.value?.repo || name || id)
}
