/*
 * Asks for an address and a destination, runs the clone and hands the resulting directory to its
 * caller. The last line from git doubles as the state: while it is defined, the form is locked,
 * progress replaces the destination field and "Back" becomes "Cancel". The controller in the
 * shared ref marks the running clone, so that both this view and its parent can see it.
 */
import { Anchor, Progress, Text, TextInput } from '@mantine/core'
import { type RefObject, useEffect, useState } from 'react'
import styles from './add-project.module.css'
import { cloneProgress } from './clone-progress'
import { type Destination, DestinationField, TargetDirectory } from './destination'
import { joinPathSegment, repositoryNameOf } from './directory-names'
import { focusOnEntry } from './focus-on-entry'
import { FormCard } from './form-card'

interface Props {
  /** The address at first. */
  address: string
  destination: Destination
  /** Holds the clone while it runs. */
  running: RefObject<AbortController | undefined>
  onCloned: (directory: string) => void
  /** Opens the sign-in to GitHub. Undefined when an account is connected. */
  onConnect: ((address: string) => void) | undefined
  onBack: () => void
}

export function CloneView({ address, destination, running, onCloned, onConnect, onBack }: Props) {
  const [url, setUrl] = useState(address)
  const [problem, setProblem] = useState('')
  /** The last line that git printed; undefined while no clone is running. */
  const [line, setLine] = useState<string>()

  const cloning = line !== undefined
  const isComplete = url.trim() !== '' && destination.directory !== ''
  const target = isComplete ? joinPathSegment(destination.directory, repositoryNameOf(url)) : ''

  async function clone() {
    const controller = new AbortController()
    running.current = controller
    setProblem('')
    // An empty line already counts as running, since only undefined means that there is no clone.
    setLine('')
    // Empty lines are skipped, so the last text and its percentage stay visible.
    const stop = WindowBridge.git.onCloneProgress((progress) => progress.line && setLine(progress.line))
    const { success, error } = await WindowBridge.git
      .clone(url.trim(), target)
      .catch((error: Error) => ({ success: false, error: error.message }))
    stop()
    running.current = undefined
    setLine(undefined)
    // The result of a cancelled clone is neither opened nor reported. The check comes after the
    // clean-up, so the form can be used again.
    if (controller.signal.aborted) return
    if (success) onCloned(target)
    else setProblem(error || 'Clone failed')
  }

  // Leaving the view cancels the clone, which also removes its partial directory.
  useEffect(() => () => cancel(running.current), [running])

  // The form stays locked until the clone call returns.
  function stopCloning() {
    cancel(running.current)
    setLine('Cancelling…') // git still removes what it has written.
  }

  return (
    <FormCard
      title="Clone a repository"
      problem={problem}
      {...(cloning ? { backLabel: 'Cancel', onBack: stopCloning } : { onBack })}
      action={{ label: 'Clone', disabled: !isComplete, busy: cloning, run: clone }}
    >
      <TextInput
        label="Address"
        size="md"
        ref={focusOnEntry}
        placeholder="https://github.com/owner/repository"
        value={url}
        onChange={(event) => setUrl(event.currentTarget.value)}
        disabled={cloning}
        spellCheck={false}
      />
      <div className={styles.field}>
        {cloning ? (
          <>
            <Progress value={cloneProgress(line)} aria-label="Clone" />
            <Text size="xs" truncate role="status">
              {line || 'Cloning…'}
            </Text>
          </>
        ) : (
          <DestinationField destination={destination} />
        )}
        <TargetDirectory path={target} />
      </div>
      {onConnect && !cloning && (
        <Anchor component="button" type="button" onClick={() => onConnect(url)}>
          Connect to GitHub for private repositories
        </Anchor>
      )}
    </FormCard>
  )
}

/**
 * The abort only marks the clone for the code here; the second call is what stops git. The mark
 * also keeps another click, or leaving the view after a cancel, from sending it twice.
 */
function cancel(clone: AbortController | undefined) {
  if (!clone || clone.signal.aborted) return
  clone.abort()
  WindowBridge.git.cancelClone()
}
