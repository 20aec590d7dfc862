/*
 * Lays out labelled figures as a definition list, one card each. The labels serve as React keys,
 * so they must differ within a list.
 */
import styles from './cards.module.css'

export function StatCards({ cards }: { cards: { label: string; value: string | number; note?: string }[] }) {
  return (
    <dl className={styles.stats}>
      {cards.map(({ label, value, note }) => (
        <div key={label} className={styles.card}>
          <dt>{label}</dt>
          <dd className={styles.value}>{value}</dd>
          {note && <dd className={styles.note}>{note}</dd>}
        </div>
      ))}
    </dl>
  )
}
