import { Button, Checkbox, Stack, Text, TextInput } from '@mantine/core'
import type { TrackerParams } from '@shared/issues'
import type { PrFlowRequest } from '@shared/pull-requests'
import { keyPrefixOf } from '@shared/trackers'
import { type SubmitEvent, useState } from 'react'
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

interface Props {
  mode: PrFlowMode
  tracker: TrackerParams | null
  /** The key of the issue that the tab works on. */
  issueKey: string | undefined
  /** The new pull request is for that issue, and not for a new one. */
  isForIssue: boolean
  onSubmit(request: PrFlowRequest): void
}

export function FlowForm({ mode, tracker, issueKey, isForIssue, onSubmit }: Props) {
  const prefix = keyPrefixOf(tracker)
  const [input, setInput] = useState('')
  const [includeIssueKey, setIncludeIssueKey] = useState(prefix !== undefined)
  const text = input.trim()
  const { label, placeholder, hint, button } = TEXTS[mode === 'create' && isForIssue ? 'createForIssue' : mode]

  function submit(event: SubmitEvent) {
    event.preventDefault()
    if (!text) return
    const message = includeIssueKey && issueKey ? `${issueKey} - ${text}` : text
    onSubmit(mode === 'create' ? { mode, title: text, includeIssueKey } : { mode, message })
  }

  return (
    <form onSubmit={submit}>
      <Stack gap="md">
        <TextInput
          label={label}
          placeholder={placeholder}
          value={input}
          data-autofocus
          onChange={(event) => setInput(event.currentTarget.value)}
        />
        <Checkbox
          label={`Prepend issue key (e.g., ${prefix ? `${prefix}-1234` : '#1234'})`}
          checked={includeIssueKey}
          onChange={(event) => setIncludeIssueKey(event.currentTarget.checked)}
        />
        <Text size="xs" c="dimmed">
          {hint}
        </Text>
        <Button type="submit" fullWidth disabled={!text}>
          {button}
        </Button>
      </Stack>
    </form>
  )
}
