import { Button, Code, Group, List, Loader, Modal, Stack, Text } from '@mantine/core'
import type { SaveTemplateChangesResult } from '@shared/command-templates'
import { errorMessageOf } from '@shared/error-message'
import { openInBrowser, ProviderIcon } from '@ui/shell'
import { CircleAlert, CircleCheck } from 'lucide-react'
import { useState } from 'react'

interface Props {
  opened: boolean
  files: string[]
  scmProvider: string | null | undefined
  onSave(): Promise<SaveTemplateChangesResult>
  onClose(): void
  onSuccessClose(): void
}

type Step = { kind: 'confirm' | 'saving' } | { kind: 'error'; message: string } | { kind: 'success'; prUrl?: string }

export function SaveTemplateChangesModal({ opened, ...props }: Props) {
  return (
    <Modal
      opened={opened}
      onClose={props.onClose}
      title="Save Template Changes"
      closeOnClickOutside={false}
      closeOnEscape={false}
      withCloseButton={false}
    >
      <Steps {...props} />
    </Modal>
  )
}

function Steps({ files, scmProvider, onSave, onClose, onSuccessClose }: Omit<Props, 'opened'>) {
  const [step, setStep] = useState<Step>({ kind: 'confirm' })
  const isLocal = !scmProvider || scmProvider === 'local'

  async function save() {
    setStep({ kind: 'saving' })
    try {
      const { success, prUrl, error } = await onSave()
      setStep(success ? { kind: 'success', prUrl } : { kind: 'error', message: error || 'Save failed' })
    } catch (error) {
      setStep({ kind: 'error', message: errorMessageOf(error) || 'Save failed' })
    }
  }

  switch (step.kind) {
    case 'confirm':
      return (
        <Stack gap="sm">
          <Text>
            {isLocal
              ? 'The following changes will be committed and merged immediately:'
              : 'A pull request will be created with the following changes:'}
          </Text>
          <List listStyleType="none" spacing={4} p={0}>
            {files.map((file) => (
              <List.Item key={file}>
                <Code>{file}</Code>
              </List.Item>
            ))}
          </List>
          <Group justify="flex-end" gap="sm" mt="xs">
            <Button variant="default" onClick={onClose}>
              Keep Working
            </Button>
            <Button onClick={save} data-autofocus>
              Continue
            </Button>
          </Group>
        </Stack>
      )
    case 'saving':
      return (
        <Group justify="center" gap="sm" py="xl" role="status">
          <Loader size="sm" />
          <Text>Saving template changes…</Text>
        </Group>
      )
    case 'error':
      return (
        <Stack gap="lg">
          <Group gap="xs" wrap="nowrap" align="flex-start" c="var(--ivra-danger)" role="alert">
            <CircleAlert size={18} style={{ flex: 'none' }} />
            <Text>{step.message}</Text>
          </Group>
          <Group justify="flex-end" gap="sm">
            <Button variant="default" onClick={onClose}>
              Close
            </Button>
            <Button onClick={save} autoFocus>
              Retry
            </Button>
          </Group>
        </Stack>
      )
    case 'success':
      return <Saved provider={scmProvider || 'local'} prUrl={step.prUrl} onClose={onSuccessClose} />
  }
}

function Saved({ provider, prUrl, onClose }: { provider: string; prUrl?: string; onClose(): void }) {
  const isLocal = provider === 'local'
  return (
    <Stack gap="sm">
      <Group gap="xs">
        <CircleCheck size={18} color="var(--ivra-success)" />
        <Text fw={600}>Templates saved</Text>
      </Group>
      <Text>
        Your customizations will apply to future Pair and Plan & Delegate sessions{' '}
        {isLocal ? 'immediately.' : 'once the PR has been merged.'}
      </Text>
      <Group justify="flex-end" gap="sm" mt="xs">
        {!isLocal && prUrl && (
          <Button
            variant="default"
            leftSection={<ProviderIcon provider={provider} size={15} />}
            onClick={() => openInBrowser(prUrl)}
          >
            View PR
          </Button>
        )}
        <Button onClick={onClose} autoFocus>
          Close
        </Button>
      </Group>
    </Stack>
  )
}
