import { useEffect, useState } from 'react'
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

/** A look inside the running application, which changes nothing there. */
export function ConsolePage() {
  const [activeTab, setActiveTab] = useState<ConsoleTab>('logs')
  const [selectedId, setSelectedId] = useState<string>()
  const diagnostics = useDiagnostics()
  useEffect(() => {
    document.title = 'Ivra Console'
  }, [])

  if (!diagnostics) return null
  const snapshots = Object.values(diagnostics)
  const selected = snapshots.find(({ repositoryWindowId }) => repositoryWindowId === selectedId) ?? snapshots[0]
  // Until a project window tells of itself, there is nothing to show but the log.
  const hasTabs = snapshots.length > 0 || activeTab !== 'logs'
  return (
    <div className={styles.page}>
      {!WindowBridge.windowControls.systemFrame && <TitleBar />}
      <div className={styles.body}>
        {hasTabs && (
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
        )}
        <main className={styles.view}>
          {activeTab === 'logs' ? (
            <LogList />
          ) : (
            <SnapshotSelector snapshots={snapshots} selected={selected} onSelect={setSelectedId} />
          )}
          {activeTab === 'agents' && selected && <AgentsTable {...selected} />}
          {activeTab === 'issues' && selected && <IssuesTable {...selected} />}
          {activeTab !== 'logs' && !selected && <p className={styles.empty}>Waiting for diagnostic data...</p>}
        </main>
      </div>
    </div>
  )
}
