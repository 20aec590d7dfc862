import { Switch } from '@mantine/core'
import { KeyCap } from '@ui/shell'
import { memo } from 'react'
import styles from './chat-composer.module.css'

export interface SessionToggles {
  planMode?: boolean
  onTogglePlanMode?(): void
  showReasoning?: boolean
  onToggleReasoning?(): void
}

/** The line under the composer: the permission mode with its keys, and the reasoning switch. */
export const SessionIndicators = memo(function SessionIndicators(toggles: SessionToggles) {
  const { planMode, onTogglePlanMode, showReasoning = false, onToggleReasoning } = toggles
  if (!onTogglePlanMode && !onToggleReasoning) return null
  return (
    <div className={styles.indicators}>
      {onTogglePlanMode && planMode && <span className={styles.plan}>PLAN</span>}
      {onTogglePlanMode && (
        <span className={styles.hints}>
          <span>{planMode ? 'Plan mode — agent will plan before acting. ' : 'Auto-accept edits on. '}</span>
          <span>
            <KeyCap>Shift+Tab</KeyCap> to toggle.{' '}
          </span>
          {WindowBridge.platform === 'darwin' ? (
            <span>
              <KeyCap>Ctrl+C</KeyCap> to interrupt.
            </span>
          ) : (
            <span>
              <KeyCap>Esc</KeyCap> or <KeyCap>Ctrl+Shift+C</KeyCap> to interrupt.
            </span>
          )}
        </span>
      )}
      {onToggleReasoning && (
        <Switch
          className={styles.reasoning}
          size="xs"
          label="Reasoning"
          labelPosition="left"
          checked={showReasoning}
          onChange={() => onToggleReasoning()}
        />
      )}
    </div>
  )
})
