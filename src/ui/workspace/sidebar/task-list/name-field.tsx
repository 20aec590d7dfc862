import { TextInput } from '@mantine/core'
import type { AgentTab } from '@ui/project'
import { type KeyboardEvent, useRef, useState } from 'react'
import { handleRenameTab, MAX_TAB_NAME_LENGTH } from '../../actions/agent-tabs'
import styles from './row.module.css'

/** Renames a tab in its row. Enter and leaving the field save; Escape cancels. */
export function NameField({ tab, onDone }: { tab: AgentTab; onDone(): void }) {
  const [text, setText] = useState(tab.name)
  const [error, setError] = useState<string>()
  /** Set while saving and after Escape: closing the field also blurs it, which must not save. */
  const isSettled = useRef(false)

  async function save() {
    if (isSettled.current) return
    isSettled.current = true
    const name = text.trim()
    const refusal = name && name !== tab.name ? await handleRenameTab(tab.id, name) : undefined
    if (!refusal) return onDone()
    isSettled.current = false
    setError(refusal)
  }

  function onKeyDown(event: KeyboardEvent) {
    // The list would take the arrow keys.
    event.stopPropagation()
    if (event.nativeEvent.isComposing) return
    if (event.key === 'Enter') void save()
    if (event.key === 'Escape') {
      isSettled.current = true
      onDone()
    }
  }

  return (
    <TextInput
      className={styles.nameField}
      aria-label={`Name of ${tab.name}`}
      size="xs"
      autoFocus
      value={text}
      error={error}
      maxLength={MAX_TAB_NAME_LENGTH}
      onFocus={(event) => event.currentTarget.select()}
      onChange={(event) => {
        setText(event.currentTarget.value)
        setError(undefined)
      }}
      onKeyDown={onKeyDown}
      onBlur={() => (error ? onDone() : void save())}
    />
  )
}
