/*
 * Draws the console window: a bar of tabs, and under it either the log or a table about one
 * project window. `useDiagnostics` supplies the snapshots, while the active tab and the chosen
 * window's id are local state. The selector and both tables get the same `selected` snapshot, so
 * they agree on the project. The log doesn't depend on snapshots and shows even when there are
 * none.
 */
import { useEffect, useState } from 'react'
import { EmptyState } from '../display/empty-state'
import { TitleBar } from '../frame/title-bar'
import { AgentsTable } from './agents-table'
import styles from './console.module.css'
import { IssuesTable } from './issues-table'
import { LogList } from './log-list'
import { SnapshotSelector } from './snapshot-selector'
import { useDiagnostics } from './use-diagnostics'

const CONSOLE_TABS = [
  { key: 'logs', name: 'Logs' },
  { key: 'agents', name: 'Agents' },
  { key: 'issues', name: 'Issues' },
] as const

type ConsoleTab = (typeof CONSOLE_TABS)[number]['key']

/** A read-only view of the log, and of each project window's agents and issues. */
export function ConsolePage() {
  const [activeTab, setActiveTab] = useState<ConsoleTab>('logs')
  const [selectedId, setSelectedId] = useState<string>()
  const diagnostics = useDiagnostics()
  useEffect(() => {
    document.title = 'Ivra Console'
  }, [])

  const snapshots = Object.values(diagnostics)
  // State holds only the id, so each render picks up the newest snapshot of that window. Before a
  // choice, or once the chosen window has left the map, the first snapshot stands in. An empty map
  // leaves `selected` undefined.
  const selected = snapshots.find(({ repositoryWindowId }) => repositoryWindowId === selectedId) ?? snapshots[0]
  return (
    <div className={styles.page}>
      {!WindowBridge.windowControls.systemFrame && <TitleBar />}
      <div className={styles.body}>
        <nav className={styles.tabs} aria-label="Console">
          {CONSOLE_TABS.map(({ key, name }) => (
            <button
              key={key}
              type="button"
              aria-current={key === activeTab ? 'page' : undefined}
              onClick={() => setActiveTab(key)}
            >
              {name}
            </button>
          ))}
        </nav>
        <main className={styles.view}>
          {activeTab === 'logs' ? (
            <LogList />
          ) : (
            <SnapshotSelector snapshots={snapshots} selected={selected} onSelect={setSelectedId} />
          )}
          {activeTab === 'agents' && selected && <AgentsTable {...selected} />}
          {activeTab === 'issues' && selected && <IssuesTable {...selected} />}
          {activeTab !== 'logs' && !selected && <EmptyState compact title="Waiting for diagnostic data..." />}
        </main>
      </div>
    </div>
  )
}
