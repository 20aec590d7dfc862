import { Tooltip } from '@mantine/core'
import type { LucideIcon } from 'lucide-react'
import { type ComponentProps, isValidElement, type ReactElement, useState } from 'react'
import classes from './icon-button.module.css'
import { KeyCap } from './key-cap'

interface IconButtonProps extends Omit<ComponentProps<'button'>, 'children'> {
  /** An element is drawn as it is, for example a program's logo. */
  icon: LucideIcon | ReactElement
  /** The tooltip and the accessible name. */
  label: string
  /** Shown in the tooltip, such as "Ctrl+N". */
  shortcut?: string
  /** 20px for rows, 24px (the default) for headers, 28px beside other controls. */
  size?: 'xs' | 'sm' | 'md'
  /** Turns red when hovered. */
  danger?: boolean
  /** Spins the icon, for example while a refresh runs. */
  spinning?: boolean
}

const ICON_SIZES = { xs: 13, sm: 14, md: 16 }
const isElement = (icon: IconButtonProps['icon']): icon is ReactElement => isValidElement(icon)

/** A borderless icon button with a tooltip. It works as a `Menu.Target`, and `aria-pressed` shows it as switched on. */
export function IconButton(props: IconButtonProps) {
  const { icon: Icon, label, shortcut, size = 'sm', danger, spinning, className = '', ...button } = props
  const tooltip = (
    <span className={classes.tooltip}>
      {label}
      {shortcut && <KeyCap>{shortcut}</KeyCap>}
    </span>
  )
  // Mantine's tooltip is expensive to mount, and lists have hundreds of these buttons: mount it only while it shows.
  const [anchor, setAnchor] = useState<HTMLElement>()
  return (
    <>
      <button
        type="button"
        aria-label={label}
        {...button}
        className={`${classes.button} ${className}`}
        data-size={size}
        data-danger={danger || undefined}
        data-spinning={spinning || undefined}
        onPointerEnter={(event) => {
          setAnchor(event.currentTarget)
          button.onPointerEnter?.(event)
        }}
        onPointerLeave={(event) => {
          setAnchor(undefined)
          button.onPointerLeave?.(event)
        }}
        onClick={(event) => {
          setAnchor(undefined)
          button.onClick?.(event)
        }}
        onFocus={(event) => {
          if (event.currentTarget.matches(':focus-visible')) setAnchor(event.currentTarget)
          button.onFocus?.(event)
        }}
        onBlur={(event) => {
          setAnchor(undefined)
          button.onBlur?.(event)
        }}
      >
        {isElement(Icon) ? Icon : <Icon size={ICON_SIZES[size]} aria-hidden />}
      </button>
      {anchor && !button['aria-expanded'] && (
        <Tooltip target={anchor} label={tooltip} opened className={classes.delayed} />
      )}
    </>
  )
}
