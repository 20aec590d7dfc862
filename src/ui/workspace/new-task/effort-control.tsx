import { Tooltip } from '@mantine/core'
import styles from './new-task-launcher.module.css'

const EFFORT_LEVELS = ['low', 'medium', 'high', 'max']
const EFFORT_LABELS = ['Low', 'Med', 'High', 'Max']

/** An unset effort counts as "high". Claude Code's own default is lower. */
export function effectiveEffort(setting: string | undefined): string {
  return setting && EFFORT_LEVELS.includes(setting) ? setting : 'high'
}

/** Steps through the effort levels. */
export function EffortControl({ effort, onChange }: { effort: string; onChange(effort: string): void }) {
  const level = EFFORT_LEVELS.indexOf(effort)
  return (
    <Tooltip label={`Effort: ${EFFORT_LABELS[level]} — click to cycle`}>
      <button
        type="button"
        className={`quiet-button ${styles.setting}`}
        onClick={() => onChange(EFFORT_LEVELS[level + 1] ?? 'low')}
      >
        <EffortBarsIcon level={level} />
        {EFFORT_LABELS[level]}
      </button>
    </Tooltip>
  )
}

function EffortBarsIcon({ level }: { level: number }) {
  return (
    <svg width={11} height={12} fill="currentColor" aria-hidden="true">
      {[0, 1, 2, 3].map((bar) => (
        <rect key={bar} x={bar * 3} y={9 - bar * 3} width={2} height={3 + bar * 3} opacity={bar <= level ? 1 : 0.25} />
      ))}
    </svg>
  )
}
