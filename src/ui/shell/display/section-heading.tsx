import type { ReactNode } from 'react'
import classes from './section-heading.module.css'

interface SectionHeadingProps {
  children: ReactNode
  /** A mark before the text. */
  leading?: ReactNode
  count?: number
  /** Buttons at the right edge. */
  actions?: ReactNode
  className?: string
}

/** The small heading above a group of rows in a sidebar, panel or form. */
export function SectionHeading({ children, leading, count, actions, className = '' }: SectionHeadingProps) {
  return (
    <div className={`${classes.heading} ${className}`}>
      {leading}
      <h3>{children}</h3>
      {count !== undefined && <span className={classes.count}>{count}</span>}
      {actions && <div className={classes.actions}>{actions}</div>}
    </div>
  )
}
