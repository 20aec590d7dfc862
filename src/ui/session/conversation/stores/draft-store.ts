import {
  type ChatAttachment,
  FORMER_DRAFT_PREFIX,
  type MessageDraft,
  withDisplayableAddress,
} from '@shared/chat-attachments'
import { createStore } from '@ui/shell'
import { useEffect } from 'react'

const STORE_DELAY_MS = 500

/** More would keep the main process busy, and much more than that would not fit into one message to it. */
const MAX_STORED_LENGTH = 16_000_000

interface Drafts {
  /** By the id of the tab, or of the project for its next task. */
  drafts: Record<string, MessageDraft>
  /**
   * The tab whose agent or task is another one than the user was writing about. Its text box must not take the focus:
   * the rest of the sentence would land there, and without its beginning the agent would misunderstand it.
   */
  carriedOverTo?: string
}

const EMPTY: MessageDraft = { text: '', attachments: [], answers: {} }
export const useDraftStore = createStore<Drafts>(() => ({ drafts: {} }))
const restored = new Map<string, Promise<void>>()

/** The changes that the main process has yet to store. */
const unstored = new Map<string, Partial<MessageDraft>>()
let storeTimer: number | undefined

/** The message that the user has typed and not sent yet. It is kept when the page is reloaded and when Ivra ends. */
export function useDraft(id: string): MessageDraft {
  useEffect(() => void restoreDraft(id), [id])
  return useDraftStore(({ drafts }) => drafts[id]) ?? EMPTY
}

export function changeDraft(id: string, change: (draft: MessageDraft) => Partial<MessageDraft>): void {
  // Before the change is stored, or it would be read back and added to itself.
  void restoreDraft(id)
  const changed = change(draftOf(id) ?? EMPTY)
  putDraft(id, { ...EMPTY, ...draftOf(id), ...changed })

  unstored.set(id, { ...unstored.get(id), ...changed })
  storeTimer ??= window.setTimeout(storeDrafts, STORE_DELAY_MS)
  window.addEventListener('beforeunload', storeDrafts)
}

/** For something that was written before what the draft holds now. */
export function putBeforeDraft(id: string, { text, attachments, answers }: MessageDraft): void {
  changeDraft(id, (draft) => ({
    text: [text, draft.text].filter(Boolean).join('\n\n'),
    attachments: [...attachments, ...draft.attachments],
    answers: { ...answers, ...draft.answers },
  }))
}

/** For when nobody waits for the answers any more: their text goes into the message. */
export function keepUnsentAnswers(id: string): void {
  const text = Object.values(draftOf(id)?.answers ?? {})
    .filter(Boolean)
    .join('\n\n')
  if (!text) return
  changeDraft(id, () => ({ answers: {} }))
  putBeforeDraft(id, { ...EMPTY, text })
}

/** For when another tab's agent goes on with the issue that the user is writing about. */
export function carryDraftOver(fromId: string, toId: string, carriedOverTo = toId): void {
  const draft = draftOf(fromId)
  if (!draft?.text && !draft?.attachments.length) return
  changeDraft(fromId, () => EMPTY)
  putBeforeDraft(toId, draft)
  useDraftStore.setState({ carriedOverTo })
}

export const formerDraftId = (tabId: string) => FORMER_DRAFT_PREFIX + tabId

/** For when the tab's agent begins a task: the chat shows the earlier message apart from the text box. */
export function setDraftAside(tabId: string): void {
  keepUnsentAnswers(tabId)
  carryDraftOver(tabId, formerDraftId(tabId), tabId)
}

function storeDrafts(): void {
  clearTimeout(storeTimer)
  storeTimer = undefined
  for (const [id, { attachments, ...change }] of unstored) {
    const isStorable = attachments && lengthOf(attachments) <= MAX_STORED_LENGTH
    WindowBridge.drafts.store(id, isStorable ? { ...change, attachments } : change)
  }
  unstored.clear()
}

/** Whether the user has written a message in the tab and not sent it. */
export async function hasDraft(tabId: string): Promise<boolean> {
  await Promise.all([restoreDraft(tabId), restoreDraft(formerDraftId(tabId))])
  return hasRestoredDraft(tabId)
}

/** Like `hasDraft`, without the drafts that were not read since the window opened. */
export function hasRestoredDraft(tabId: string): boolean {
  return [tabId, formerDraftId(tabId)].some((id) => draftOf(id)?.text || draftOf(id)?.attachments.length)
}

function restoreDraft(id: string): Promise<void> {
  const restoring = restored.get(id) ?? readStoredDraft(id)
  restored.set(id, restoring)
  return restoring
}

async function readStoredDraft(id: string): Promise<void> {
  const read = await WindowBridge.drafts.read(id).catch(() => EMPTY)
  const stored = { ...read, attachments: read.attachments.map(withDisplayableAddress) }
  // The user may have begun to type meanwhile.
  if (draftOf(id)) putBeforeDraft(id, stored)
  else putDraft(id, stored)
}

const lengthOf = (attachments: readonly ChatAttachment[]) =>
  attachments.reduce((sum, one) => sum + (one.type === 'image' ? one.base64Data : one.text).length, 0)
const draftOf = (id: string) => useDraftStore.getState().drafts[id]
const putDraft = (id: string, draft: MessageDraft) =>
  useDraftStore.setState(({ drafts }) => ({ drafts: { ...drafts, [id]: draft } }))
