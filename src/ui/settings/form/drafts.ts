import { errorMessageOf } from '@shared/error-message'
import { tellFailure } from '@ui/shell'
import { type ChangeEvent, type KeyboardEvent, useEffect, useRef, useState } from 'react'

// The answer to a save replaces the stored settings. A control that showed only those would lose keystrokes.

export type Save<Value> = (value: Value) => Promise<void>

/**
 * Text that is saved when its field is left, when the window closes, or on Enter in a one-line field. A text for which
 * `validate` gives a message, or which the main process refuses, stays in the field with that message below it. With
 * `unsaved` it is still there when the user comes back from another page.
 */
export function useTextDraft(
  stored: string,
  save: Save<string>,
  validate?: (text: string) => string | undefined,
  unsaved?: { text?: string },
) {
  const [draft, setDraft] = useState(unsaved?.text)
  const [refusal, setRefusal] = useState<{ text: string; message: string }>()
  const field = useRef<HTMLInputElement & HTMLTextAreaElement>(null)
  const invalid = draft === undefined ? undefined : validate?.(draft)
  const error = invalid ?? (refusal?.text === draft ? refusal?.message : undefined)

  async function commit() {
    if (draft === undefined || invalid) return
    try {
      await save(draft)
      setRefusal(undefined)
      setDraft((latest) => (latest === draft ? undefined : latest))
    } catch (failure) {
      // The click that left the field may also have opened another page.
      if (field.current) setRefusal({ text: draft, message: errorMessageOf(failure) })
      else tellFailure('The setting was not saved')(failure)
    }
  }

  useEffect(() => {
    if (unsaved) unsaved.text = invalid && draft
  }, [unsaved, invalid, draft])

  // Closing a window does not blur its focused field.
  useEffect(() => {
    window.addEventListener('beforeunload', commit)
    return () => window.removeEventListener('beforeunload', commit)
  })

  return {
    discard: () => setDraft(undefined),
    inputProps: {
      ref: field,
      value: draft ?? stored,
      error,
      errorProps: { role: 'alert' },
      onChange: (event: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) => setDraft(event.currentTarget.value),
      onBlur: () => void commit(),
      onKeyDown(event: KeyboardEvent) {
        if (event.key === 'Enter' && event.currentTarget instanceof HTMLInputElement) void commit()
      },
    },
  }
}

/**
 * Text that is saved at each change that makes it valid. An invalid text restores the value from before the edit: the
 * start of "99999" is a valid port, but not one that the user meant.
 */
export function useLiveDraft(stored: string, save: Save<string>, isValid: (text: string) => boolean) {
  const [edit, setEdit] = useState<{ text: string; before: string }>()
  const [wasRefused, setRefused] = useState(false)

  return {
    text: edit?.text ?? stored,
    /** The field was left with an invalid text, and shows the stored value again. */
    wasRefused,
    change(text: string) {
      const before = edit?.before ?? stored
      const savedLast = edit && isValid(edit.text) ? edit.text : before
      const next = isValid(text) ? text : before
      setEdit({ text, before })
      setRefused(false)
      if (next !== savedLast) void save(next)
    },
    finish() {
      if (edit) setRefused(!isValid(edit.text))
      setEdit(undefined)
    },
  }
}

/** A choice that shows at once and is saved when it has not changed for `delayMs`. */
export function useDelayedSave<Value>(stored: Value, save: Save<Value>, delayMs: number, outlivesPage = false) {
  const [pending, setPending] = useState<Value>()
  const timer = useRef<number>(undefined)
  useEffect(() => (outlivesPage ? undefined : () => clearTimeout(timer.current)), [outlivesPage])

  function choose(value: Value) {
    setPending(value)
    clearTimeout(timer.current)
    timer.current = window.setTimeout(
      () => save(value).finally(() => setPending((latest) => (latest === value ? undefined : latest))),
      delayMs,
    )
  }
  return [pending ?? stored, choose] as const
}
