import { CircleAlert, CircleCheck, Info, TriangleAlert, X } from 'lucide-react'
import type { ComponentProps, ReactNode } from 'react'
import classes from './banner.module.css'
import { IconButton } from './icon-button'

const ICONS = { neutral: Info, info: Info, success: CircleCheck, warning: TriangleAlert, danger: CircleAlert }

interface BannerProps extends Omit<ComponentProps<'div'>, 'title'> {
  tone?: keyof typeof ICONS
  title?: ReactNode
  /** Buttons at the right; `size="compact-sm"` fits. */
  actions?: ReactNode
  onDismiss?(): void
  /** A strip across the top of a pane, instead of a rounded box. */
  flush?: boolean
}

/** A message that stays in place: an error, a warning or a hint. Use it instead of Mantine's `Alert`. */
export function Banner(props: BannerProps) {
  const { tone = 'info', title, actions, onDismiss, flush, children, className = '', ...box } = props
  const Icon = ICONS[tone]
  return (
    <div
      role={tone === 'danger' || tone === 'warning' ? 'alert' : 'status'}
      {...box}
      className={`${classes.banner} ${className}`}
      data-tone={tone}
      data-flush={flush || undefined}
    >
      <Icon className={classes.icon} size={15} aria-hidden />
      <div className={classes.text}>
        {title && <div className={classes.title}>{title}</div>}
        {children}
      </div>
      {actions && <div className={classes.actions}>{actions}</div>}
      {onDismiss && <IconButton icon={X} label="Dismiss" size="xs" className={classes.dismiss} onClick={onDismiss} />}
    </div>
  )
}
