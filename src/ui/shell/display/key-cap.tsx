import type { ReactNode } from 'react'
import classes from './key-cap.module.css'

/** A key or shortcut, such as "Esc" or "Ctrl+N". It takes the colour of its surroundings, so it fits on buttons too. */
export function KeyCap({ children }: { children: ReactNode }) {
  return <kbd className={classes.key}>{children}</kbd>
}
