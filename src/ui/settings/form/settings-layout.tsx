import { type ReactNode, useId } from 'react'
import styles from './form.module.css'

interface GroupProps {
  title: string
  description?: ReactNode
  children: ReactNode
}

/** One page of the settings window: its title above a column of sections. */
export function SettingsPane({ title, description, children }: GroupProps) {
  return (
    <div className={styles.pane}>
      <header>
        <h1>{title}</h1>
        {description && <p>{description}</p>}
      </header>
      {children}
    </div>
  )
}

/** A heading above one or more cards, notices or buttons. */
export function SettingsSection({ title, description, children }: GroupProps) {
  const id = useId()
  return (
    <section className={styles.section} aria-labelledby={id}>
      <header>
        <h2 id={id}>{title}</h2>
        {description && <p>{description}</p>}
      </header>
      {children}
    </section>
  )
}

/** A bordered box with a line between its children. */
export function SettingsCard({ children }: { children: ReactNode }) {
  return <div className={styles.card}>{children}</div>
}

export interface RowTexts {
  label: string
  description?: ReactNode
}

interface SettingsRowProps extends RowTexts {
  error?: ReactNode
  /** Puts the control under the texts, at full width. */
  stacked?: boolean
  /** The control. A function gets the id that links the control to the label. */
  children: ReactNode | ((id: string) => ReactNode)
}

/** One setting in a card: its texts on the left, its control on the right. */
export function SettingsRow({ label, description, error, stacked, children }: SettingsRowProps) {
  const id = useId()
  return (
    <div className={styles.row} data-stacked={stacked || undefined}>
      <div className={styles.texts}>
        <label htmlFor={id}>{label}</label>
        {description && <p>{description}</p>}
      </div>
      <div className={styles.control}>{typeof children === 'function' ? children(id) : children}</div>
      {error && (
        <p role="alert" className={styles.error}>
          {error}
        </p>
      )}
    </div>
  )
}
