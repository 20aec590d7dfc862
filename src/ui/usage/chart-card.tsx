/*
 * Provides the frame of a chart, a titled card with an optional legend, and a bar made of coloured
 * segments. The caller supplies the scale, so bars compare only if they share the same `largest`.
 */
import type { ReactNode } from 'react'
import styles from './cards.module.css'

interface ChartCardProps {
  title: string
  /**
   * Puts "No data" in place of `children`. A legend with entries still shows.
   */
  isEmpty?: boolean
  /**
   * An entry's `title`, or else its `label`, is its React key and must be unique in the legend.
   */
  legend?: { label: string; color: string; title?: string }[]
  children: ReactNode
}

export function ChartCard({ title, isEmpty, legend = [], children }: ChartCardProps) {
  return (
    <section className={styles.card} aria-label={title}>
      <h3>{title}</h3>
      {isEmpty ? <p className={styles.noData}>No data</p> : <div className={styles.chart}>{children}</div>}
      {legend.length > 0 && (
        <ul className={styles.legend}>
          {legend.map((entry) => (
            <li key={entry.title ?? entry.label} title={entry.title}>
              <i style={{ background: entry.color }} />
              {entry.label}
            </li>
          ))}
        </ul>
      )}
    </section>
  )
}

interface BarProps {
  /**
   * With 30 of a `largest` of 120 the bar is 25% wide. At 0 no bar is drawn, which also keeps the
   * segment widths from dividing by zero.
   */
  value: number
  /** The value that fills the track. */
  largest: number
  /**
   * Widths are shares of the bar's `value`, not of `largest`: 15 of 30 fills half the bar.
   * Segments without a `title` need distinct colours, since the colour is then the key.
   */
  segments: { value: number; color: string; title?: string }[]
}

/** A horizontal bar in its track. Any value above 0 is visible. */
export function Bar({ value, largest, segments }: BarProps) {
  return (
    <span className={styles.track}>
      {value > 0 && (
        <span className={styles.bar} style={{ width: `${(value / largest) * 100}%` }}>
          {segments.map((segment) => (
            <span
              key={segment.title ?? segment.color}
              title={segment.title}
              style={{ width: `${(segment.value / value) * 100}%`, background: segment.color }}
            />
          ))}
        </span>
      )}
    </span>
  )
}
