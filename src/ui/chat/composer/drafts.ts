import { type MessageDraft, withDisplayableAddress } from '@shared/chat-attachments'
import { createStore } from '@ui/shell'
import { useEffect } from 'react'

const STORE_DELAY_MS = 500

const EMPTY: MessageDraft = { text: '', attachments: [] }
const useDrafts = createStore<Record<string, MessageDraft>>(() => ({}))
const requested = new Set<string>()

/** The changes that the main process has yet to store. */
const unstored = new Map<string, Partial<MessageDraft>>()
let storeTimer: number | undefined

/**
 * What the user has typed and not sent yet: a tab's message, or a project's next task. It is kept when the page is
 * reloaded and when Ivra ends.
 */
export function useDraft(id: string): MessageDraft {
  useEffect(() => {
    if (!requested.has(id)) void restoreDraft(id)
  }, [id])
  return useDrafts((drafts) => drafts[id]) ?? EMPTY
}

export function changeDraft(id: string, change: (draft: MessageDraft) => Partial<MessageDraft>): void {
  const draft = useDrafts.getState()[id] ?? EMPTY
  const changed = change(draft)
  useDrafts.setState({ [id]: { ...draft, ...changed } })

  unstored.set(id, { ...unstored.get(id), ...changed })
  storeTimer ??= window.setTimeout(storeDrafts, STORE_DELAY_MS)
  window.addEventListener('beforeunload', storeDrafts)
}

function storeDrafts(): void {
  clearTimeout(storeTimer)
  storeTimer = undefined
  for (const [id, change] of unstored) WindowBridge.drafts.store(id, change)
  unstored.clear()
}

async function restoreDraft(id: string): Promise<void> {
  requested.add(id)
  const stored = await WindowBridge.drafts.read(id).catch(() => EMPTY)
  const text = stored.text
  const attachments = stored.attachments.map(withDisplayableAddress)
  // The user may have begun to type meanwhile.
  if (useDrafts.getState()[id]) {
    changeDraft(id, (typed) => ({ text: text + typed.text, attachments: [...attachments, ...typed.attachments] }))
  } else useDrafts.setState({ [id]: { text, attachments } })
}
