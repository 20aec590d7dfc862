/*
 * Mounts the panes next to each other and lets each frame decide whether it is the one shown. The
 * list subscribes to ids alone, so switching views changes the frames' `hidden` attribute and
 * leaves the list as it is. The epic pane and the preview differ: they are there only while an
 * epic or a tab is active.
 */
import { TabContent } from '@ui/chat'
import { useTabs, useViewStore } from '@ui/session/tabs'
import { ErrorBoundary } from '@ui/shell'
import { memo, type ReactNode } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { LazyEpicPanel } from '../epic/lazy-epic-panel'
import { PreviewPanel } from '../preview/preview-panel'
import { epicNumberOf, views } from '../views'
import { SubtabPane } from './subtab-pane'
import styles from './workspace-panes.module.css'

/** One pane per view, tab and sub-tab. Hidden panes stay mounted, so that chats and terminals keep their state. */
export const WorkspacePanes = memo(function WorkspacePanes() {
  // `map` builds a new array on every store change. `useShallow` compares the ids one by one, so
  // the list renders again only when an id is added, removed or moved.
  const tabIds = useTabs(useShallow(({ tabs }) => tabs.map(({ id }) => id)))
  // Sub-tabs are laid out beside their tabs and not inside them, since a hidden tab would hide its
  // sub-tab as well.
  const subtabIds = useTabs(useShallow(({ tabs }) => tabs.flatMap(({ subtabs }) => subtabs.map(({ id }) => id))))
  return (
    <main className={styles.row}>
      <div className={styles.panes} data-testid="agent-content-area">
        {views.map(({ key, Pane }) => (
          <PaneFrame key={key} id={key}>
            <Pane />
          </PaneFrame>
        ))}
        <EpicPane />
        {tabIds.map((id) => (
          <TabPane key={id} tabId={id} />
        ))}
        {subtabIds.map((id) => (
          <SubtabFrame key={id} subtabId={id} />
        ))}
      </div>
      <Preview />
    </main>
  )
})

/** `id` is a view, a tab's id or a sub-tab's id. An error in one pane leaves the others working. */
function PaneFrame({ id, children }: { id: string; children: ReactNode }) {
  // An active sub-tab wins over the view: with view `a` and sub-tab `a1`, only the frame of `a1`
  // is shown. All ids are compared as one kind, so no two panes may share one.
  const activeSubtabId = useTabs((state) => state.activeSubtabId)
  const isShown = useViewStore(({ activeView }) => (activeSubtabId ?? activeView) === id)
  return (
    <div className={styles.pane} hidden={!isShown}>
      <ErrorBoundary name="WorkspacePane" fallback="inline">
        {children}
      </ErrorBoundary>
    </div>
  )
}

const TabPane = memo(function TabPane({ tabId }: { tabId: string }) {
  return (
    <PaneFrame id={tabId}>
      <TabContent tabId={tabId} />
    </PaneFrame>
  )
})

function SubtabFrame({ subtabId }: { subtabId: string }) {
  const isActive = useTabs((state) => state.activeSubtabId === subtabId)
  return (
    <PaneFrame id={subtabId}>
      <SubtabPane subtabId={subtabId} isActive={isActive} />
    </PaneFrame>
  )
}

/**
 * Moving from epic 12 to 15 changes the key, so the panel starts anew. The frame's id must match
 * the view's own string, or the pane stays hidden.
 */
function EpicPane() {
  const epicNumber = useViewStore(({ activeView }) => epicNumberOf(activeView))
  if (epicNumber === undefined) return null
  return (
    <PaneFrame key={epicNumber} id={`epic-${epicNumber}`}>
      <LazyEpicPanel epicNumber={epicNumber} />
    </PaneFrame>
  )
}

/**
 * An empty id means that no tab is active. Without a key, the same panel is kept and given the
 * next tab's id.
 */
function Preview() {
  const tabId = useTabs((state) => state.activeTabId)
  return tabId ? <PreviewPanel tabId={tabId} /> : null
}
