import { Button, Checkbox, Group, Stack, Text, TextInput } from '@mantine/core'
import type { TrackerParams } from '@shared/issues'
import type { PrFlowRequest } from '@shared/pull-requests'
import { keyPrefixOf } from '@shared/trackers'
import { type ComponentProps, type SubmitEvent, useState } from 'react'
import type { PrFlowMode } from './pr-flows'

const TEXTS = {
  create: {
    label: 'Issue title',
    placeholder: 'Add dark mode support',
    hint: 'A tracking issue will be created to link this PR to your project board.',
    button: 'Create PR',
  },
  createForIssue: {
    label: 'Pull request title',
    placeholder: 'Add dark mode support',
    hint: 'The pull request will be for the issue that this tab works on.',
    button: 'Create PR',
  },
  update: {
    label: 'Commit message',
    placeholder: 'fix(theme): correct dark mode bg',
    hint: 'All uncommitted changes will be staged and committed.',
    button: 'Update PR',
  },
}

/** A hook of the project may have refused the commit message, which is made of the title. */
const RETRY_LABELS = { create: 'Title and commit message', update: 'Commit message' }

interface Props {
  mode: PrFlowMode
  tracker: TrackerParams | null
  /** The key of the issue that the tab works on. */
  issueKey: string | undefined
  /** The new pull request is for that issue, and not for a new one. */
  isForIssue: boolean
  /** The request that has failed, to be corrected. */
  failed?: PrFlowRequest
  onSubmit(request: PrFlowRequest): void
  onClose(): void
}

export function FlowForm({ mode, tracker, issueKey, isForIssue, failed, onSubmit, onClose }: Props) {
  const prefix = keyPrefixOf(tracker)
  const entered = failed ? entryOf(failed, issueKey) : { text: '', includeIssueKey: prefix !== undefined }
  const [input, setInput] = useState(entered.text)
  const [includeIssueKey, setIncludeIssueKey] = useState(entered.includeIssueKey)
  const text = input.trim()
  const { label, placeholder, hint, button } = TEXTS[mode === 'create' && isForIssue ? 'createForIssue' : mode]

  function submit(event: SubmitEvent) {
    event.preventDefault()
    if (!text) return
    const message = includeIssueKey && issueKey ? keyed(issueKey, text) : text
    onSubmit(mode === 'create' ? { mode, title: text, includeIssueKey } : { mode, message })
  }

  return (
    <form onSubmit={submit}>
      <Stack gap="md">
        <TextInput
          label={failed ? RETRY_LABELS[mode] : label}
          placeholder={placeholder}
          value={input}
          data-autofocus
          autoFocus={Boolean(failed)}
          onChange={(event) => setInput(event.currentTarget.value)}
        />
        <Checkbox
          label={`Prepend issue key (e.g., ${prefix ? `${prefix}-1234` : '#1234'})`}
          checked={includeIssueKey}
          onChange={(event) => setIncludeIssueKey(event.currentTarget.checked)}
        />
        {failed ? (
          <RetryButtons type="submit" disabled={!text} onClose={onClose} />
        ) : (
          <>
            <Text size="xs" c="dimmed">
              {hint}
            </Text>
            <Button type="submit" fullWidth disabled={!text}>
              {button}
            </Button>
          </>
        )}
      </Stack>
    </form>
  )
}

interface RetryButtonsProps
  extends Pick<ComponentProps<typeof Button<'button'>>, 'type' | 'disabled' | 'autoFocus' | 'onClick'> {
  onClose(): void
}

export function RetryButtons({ onClose, ...retry }: RetryButtonsProps) {
  return (
    <Group justify="flex-end" gap="sm">
      <Button variant="default" onClick={onClose}>
        Close
      </Button>
      <Button {...retry}>Retry</Button>
    </Group>
  )
}

const keyed = (issueKey: string, text: string) => `${issueKey} - ${text}`

function entryOf(request: PrFlowRequest, issueKey: string | undefined) {
  if (request.mode === 'create') return { text: request.title, includeIssueKey: request.includeIssueKey }
  const start = issueKey && keyed(issueKey, '')
  const includeIssueKey = Boolean(start && request.message.startsWith(start))
  return { text: includeIssueKey ? request.message.slice(start?.length) : request.message, includeIssueKey }
}
