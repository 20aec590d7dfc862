import type { CheckOutcome } from '@shared/sandboxes'
import { useEffect, useState } from 'react'

const CHECK_DELAY_MS = 500

export type CheckedText = ReturnType<typeof useCheckedText>

/** A field's text, checked once it has stopped changing. `check` must be a stable function that never rejects. */
export function useCheckedText(stored: string, check: (text: string) => Promise<CheckOutcome>) {
  const [draft, setDraft] = useState<{ text: string; delayMs: number }>()
  const [checked, setChecked] = useState<CheckOutcome & { value: string }>()
  const [rechecks, setRechecks] = useState(0)
  const text = draft?.text ?? stored
  const value = text.trim()
  const delayMs = draft?.delayMs ?? CHECK_DELAY_MS

  // biome-ignore lint/correctness/useExhaustiveDependencies(rechecks): a recheck asks again for the same value.
  useEffect(() => {
    if (!value) return
    let isWanted = true
    const timer = setTimeout(async () => {
      const outcome = await check(value)
      if (isWanted) setChecked({ ...outcome, value })
    }, delayMs)
    return () => {
      isWanted = false
      clearTimeout(timer)
      setChecked(undefined)
    }
  }, [value, delayMs, check, rechecks])

  const outcome = checked?.value === value ? checked : undefined
  const hasFailed = outcome?.passed === false

  // The user may have followed the advice in a terminal, and comes back.
  useEffect(() => {
    if (!hasFailed) return
    const recheck = () => setRechecks((count) => count + 1)
    window.addEventListener('focus', recheck)
    return () => window.removeEventListener('focus', recheck)
  }, [hasFailed])

  return {
    text,
    /** Without surrounding blanks. */
    value,
    isChecking: value !== '' && !outcome,
    hasPassed: outcome?.passed === true,
    error: hasFailed ? outcome?.message : undefined,
    type: (typed: string) => setDraft({ text: typed, delayMs: CHECK_DELAY_MS }),
    /** For a complete value, which is checked at once. */
    choose: (chosen: string) => setDraft({ text: chosen, delayMs: 0 }),
  }
}
