import { createStore, withEntry, withoutEntry } from '@ui/shell'
import { useMemo } from 'react'
import { createFrameBatch } from '../frame-batch'
import { extractJsonStringField } from '../json-string-field'
import { useTabViewStore } from './tab-view-store'

export interface ComposedArtifact {
  /** The id of the tool call that composes it. */
  id: string
  title: string
  content: string
  isStreaming: boolean
  isComplete: boolean
}

interface TabArtifacts {
  artifacts: ReadonlyMap<string, ComposedArtifact>
  artifactOrder: readonly string[]
  activeArtifactId?: string
  userSelectedActive: boolean
}

interface ArtifactState {
  tabs: ReadonlyMap<string, TabArtifacts>
  /** Takes the tool's input as far as it has streamed. Applied on the next frame. */
  pushArtifact(tabId: string, artifactId: string, jsonText: string): void
  completeArtifact(tabId: string, artifactId: string): void
  clearArtifacts(tabId: string): void
  setActiveArtifact(tabId: string, artifactId: string): void
}

const NO_ARTIFACTS: TabArtifacts = { artifacts: new Map(), artifactOrder: [], userSelectedActive: false }

export const useArtifactStore = createStore<ArtifactState>((set, get) => {
  const entryOf = (tabId: string) => get().tabs.get(tabId) ?? NO_ARTIFACTS
  const setEntry = (tabId: string, entry: TabArtifacts) => set({ tabs: withEntry(get().tabs, tabId, entry) })
  const chunks = createFrameBatch<Map<string, string>>((tabId, pending) => {
    const apply = (entry: TabArtifacts, [id, json]: [string, string]) => applyArtifactChunk(entry, id, json)
    const before = entryOf(tabId)
    setEntry(tabId, [...pending].reduce(apply, before))
    // A new artifact comes to the front of the preview panel.
    if (entryOf(tabId).artifacts.size > before.artifacts.size) useTabViewStore.getState().setUserView(tabId, null)
  })

  return {
    tabs: new Map(),

    pushArtifact(tabId, artifactId, jsonText) {
      chunks.update(tabId, (pending = new Map()) => pending.set(artifactId, jsonText))
    },

    completeArtifact(tabId, artifactId) {
      chunks.flush(tabId)
      const entry = entryOf(tabId)
      const artifact = entry.artifacts.get(artifactId)
      if (!artifact) return
      const completed = { ...artifact, isStreaming: false, isComplete: true }
      setEntry(tabId, { ...entry, artifacts: withEntry(entry.artifacts, artifactId, completed) })
    },

    clearArtifacts(tabId) {
      chunks.drop(tabId)
      set({ tabs: withoutEntry(get().tabs, tabId) })
    },

    setActiveArtifact(tabId, artifactId) {
      const entry = entryOf(tabId)
      if (!entry.artifacts.has(artifactId)) return
      setEntry(tabId, { ...entry, activeArtifactId: artifactId, userSelectedActive: true })
    },
  }
})

/** Stores an artifact whose whole tool input is known. */
export function putArtifact(tabId: string, artifactId: string, input: unknown): void {
  const { pushArtifact, completeArtifact } = useArtifactStore.getState()
  pushArtifact(tabId, artifactId, JSON.stringify(input ?? {}))
  completeArtifact(tabId, artifactId)
}

export function useTabArtifacts(tabId: string) {
  const entry = useArtifactStore(({ tabs }) => tabs.get(tabId) ?? NO_ARTIFACTS)
  return useMemo(
    () => ({
      artifacts: entry.artifactOrder.flatMap((id) => entry.artifacts.get(id) ?? []),
      activeArtifact: entry.artifacts.get(entry.activeArtifactId ?? ''),
      hasArtifacts: entry.artifacts.size > 0,
    }),
    [entry],
  )
}

function applyArtifactChunk(entry: TabArtifacts, id: string, json: string): TabArtifacts {
  const before = entry.artifacts.get(id)
  const artifacts = withEntry(entry.artifacts, id, {
    id,
    title: extractJsonStringField(json, 'title') ?? before?.title ?? '',
    content: extractJsonStringField(json, 'content') ?? before?.content ?? '',
    isStreaming: true,
    isComplete: false,
  })
  if (before) return { ...entry, artifacts }
  return { artifacts, artifactOrder: [...entry.artifactOrder, id], activeArtifactId: id, userSelectedActive: false }
}
