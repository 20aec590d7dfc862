import { Button, Code, Group, Modal, Stack, Text, TextInput } from '@mantine/core'
import { type DirtyWorktreeQuestion, resolveDirtyWorktree, useDirtyWorktreeQueue } from '@ui/session/launch'
import { useLastValue } from '@ui/shell'
import { type FormEvent, useEffect, useState } from 'react'

const DEFAULT_STASH_NAME = 'pre-spawn stash'

/** Asks, for one tab after another, what should happen to uncommitted changes before its worktree is reset. */
export function DirtyWorktreeModal() {
  const current = useDirtyWorktreeQueue(({ dirtyWorktreeQueue }) => dirtyWorktreeQueue[0])
  const question = useLastValue(current)
  return (
    <Modal
      opened={!!current}
      onClose={() => resolveDirtyWorktree(null)}
      title={`${question?.tabName || 'Worktree'} has uncommitted changes`}
    >
      {question && <Question key={question.tabId} question={question} />}
    </Modal>
  )
}

function Question({ question: { tabName, cwd } }: { question: DirtyWorktreeQuestion }) {
  const [isStashing, setIsStashing] = useState(false)
  const [baseRef, setBaseRef] = useState<string>()
  useEffect(() => {
    WindowBridge.git.getWorkBase(cwd).then(
      ({ ref }) => setBaseRef(ref),
      () => {},
    )
  }, [cwd])

  if (isStashing) return <StashForm onBack={() => setIsStashing(false)} />
  return (
    // The dialog opens by itself, and a key that was meant for a message must not answer it.
    <Stack gap="sm" data-autofocus tabIndex={-1} style={{ outline: 'none' }}>
      <Text>{tabName ? `${tabName} has uncommitted changes in:` : 'This worktree has uncommitted changes.'}</Text>
      {tabName && (
        <Code block style={{ whiteSpace: 'pre-wrap', overflowWrap: 'anywhere' }}>
          {cwd}
        </Code>
      )}
      <Text>
        Before starting the session, the worktree must be reset to{' '}
        {baseRef ? <Code fw={600}>{baseRef}</Code> : 'the base branch'}.
      </Text>
      <Text c="dimmed">Choose how to handle the local changes:</Text>
      <Group justify="flex-end" gap="sm" mt="xs">
        <Button variant="default" onClick={() => resolveDirtyWorktree(null)}>
          Cancel
        </Button>
        <Button onClick={() => setIsStashing(true)}>Stash</Button>
        <Button color="red" onClick={() => resolveDirtyWorktree({ type: 'discard' })}>
          Discard
        </Button>
      </Group>
    </Stack>
  )
}

function StashForm({ onBack }: { onBack: () => void }) {
  const [name, setName] = useState('')

  function submit(event: FormEvent) {
    event.preventDefault()
    resolveDirtyWorktree({ type: 'stash', name: name.trim() || DEFAULT_STASH_NAME })
  }

  return (
    <form onSubmit={submit}>
      <TextInput
        label="Enter a name for the stash (optional):"
        placeholder={DEFAULT_STASH_NAME}
        value={name}
        onChange={(event) => setName(event.currentTarget.value)}
        autoFocus
      />
      <Group justify="flex-end" gap="sm" mt="lg">
        <Button variant="default" onClick={onBack}>
          Back
        </Button>
        <Button type="submit">Stash and Reset</Button>
      </Group>
    </form>
  )
}
