/*
 * Draws a button for each project window and reports the id of the clicked one; the choice itself
 * is kept by the caller.
 */
import type { DiagnosticsSnapshot } from '@shared/diagnostics'
import styles from './console.module.css'

interface Props {
  snapshots: DiagnosticsSnapshot[]
  selected?: DiagnosticsSnapshot
  onSelect: (repositoryWindowId: string) => void
}

/** Leads from one project window to another, once there are several. */
export function SnapshotSelector({ snapshots, selected, onSelect }: Props) {
  // The current button is found by object identity, so `selected` must be an element of
  // `snapshots`, not a copy.
  if (snapshots.length < 2) return null
  return (
    <nav className={styles.projects} aria-label="Project">
      {snapshots.map((snapshot) => (
        <button
          key={snapshot.repositoryWindowId}
          type="button"
          aria-current={snapshot === selected || undefined}
          onClick={() => onSelect(snapshot.repositoryWindowId)}
        >
          {snapshot.repositoryName || 'Unknown'}
        </button>
      ))}
    </nav>
  )
}
