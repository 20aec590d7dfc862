import type { ReactNode } from 'react'
import styles from './frame.module.css'
import { WindowControls } from './window-controls'

/** The band at the top of a window, by which it is dragged. */
export function TitleBar({ children }: { children?: ReactNode }) {
  return (
    <header className={styles.titleBar} data-system-buttons={hasSystemButtons() || undefined}>
      {children}
      <WindowControls />
    </header>
  )
}

/** macOS draws its buttons into the band's left end when the window has no title bar of the system's. */
export function hasSystemButtons() {
  return WindowBridge.platform === 'darwin' && !WindowBridge.windowControls.systemFrame
}
