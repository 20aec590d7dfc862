import { TextInput } from '@mantine/core'
import type { AgentTab } from '@ui/project'
import { createStore } from '@ui/shell'
import { type KeyboardEvent, useEffect, useRef, useState } from 'react'
import { handleRenameTab, MAX_TAB_NAME_LENGTH } from '../../actions/agent-tabs'
import styles from './row.module.css'

/** The name that is being typed. It outlives the row, which is drawn anew in another section when its agent hands in. */
const useTypedName = createStore<{ tabId?: string; text: string }>(() => ({ text: '' }))

export const useIsRenaming = (tabId: string) => useTypedName((typed) => typed.tabId === tabId)

export const openNameField = ({ id, name }: AgentTab) => useTypedName.setState({ tabId: id, text: name })

/** Renames a tab in its row. Enter and leaving the field save; Escape cancels. */
export function NameField({ tab }: { tab: AgentTab }) {
  const text = useTypedName((typed) => typed.text)
  const [error, setError] = useState<string>()
  /** Set while saving and after Escape: closing the field also blurs it, which must not save. */
  const isSettled = useRef(false)

  function close() {
    // The user may have begun to rename another tab while this name was saved.
    if (useTypedName.getState().tabId === tab.id) useTypedName.setState({ tabId: undefined })
  }

  // biome-ignore lint/correctness/useExhaustiveDependencies(close): it closes with its row, and opens again in the new one.
  useEffect(() => {
    useTypedName.setState({ tabId: tab.id })
    return close
  }, [tab.id])

  async function save() {
    if (isSettled.current) return
    isSettled.current = true
    const name = text.trim()
    const refusal = name && name !== tab.name ? await handleRenameTab(tab.id, name) : undefined
    if (!refusal) return close()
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
      close()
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
      onFocus={(event) => text === tab.name && event.currentTarget.select()}
      onChange={(event) => {
        useTypedName.setState({ text: event.currentTarget.value })
        setError(undefined)
      }}
      onKeyDown={onKeyDown}
      onBlur={() => (error ? close() : void save())}
    />
  )
}
