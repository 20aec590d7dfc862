import type { LucideIcon } from 'lucide-react'
import type { ReactNode } from 'react'
import classes from './empty-state.module.css'

interface EmptyStateProps {
  icon?: LucideIcon
  title: ReactNode
  description?: ReactNode
  /** Less padding and a bare icon, for sidebars and popovers. */
  compact?: boolean
  /** Buttons under the text. */
  children?: ReactNode
}

/** Says that a list or pane has nothing to show. It centres itself in its parent. */
export function EmptyState({ icon: Icon, title, description, compact, children }: EmptyStateProps) {
  return (
    <div className={classes.empty} data-compact={compact || undefined}>
      {Icon && (
        <span className={classes.icon}>
          <Icon size={18} strokeWidth={1.75} aria-hidden />
        </span>
      )}
      <div className={classes.title}>{title}</div>
      {description && <div className={classes.description}>{description}</div>}
      {children && <div className={classes.actions}>{children}</div>}
    </div>
  )
}
