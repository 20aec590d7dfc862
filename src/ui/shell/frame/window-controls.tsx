import { Copy, Minus, Square, X } from 'lucide-react'
import { useEffect, useState } from 'react'
import styles from './frame.module.css'
import { useMenuTemplate } from './menu-template'

/** The window's own buttons, where neither the system's frame nor macOS draws them. */
export function WindowControls() {
  const { showMenuBar } = useMenuTemplate()
  const { systemFrame } = WindowBridge.windowControls
  return systemFrame || (WindowBridge.platform === 'darwin' && !showMenuBar) ? null : <Buttons />
}

function Buttons() {
  const { minimize, maximize, close, isMaximized, onMaximizeChange } = WindowBridge.windowControls
  const [maximized, setMaximized] = useState(false)
  useEffect(() => {
    void isMaximized().then(setMaximized)
    return onMaximizeChange(setMaximized)
  }, [isMaximized, onMaximizeChange])

  return (
    <div className={styles.controls}>
      <button type="button" className="quiet-button" aria-label="Minimize" onClick={() => minimize()}>
        <Minus size={14} />
      </button>
      <button
        type="button"
        className="quiet-button"
        aria-label={maximized ? 'Restore' : 'Maximize'}
        onClick={() => maximize()}
      >
        {maximized ? <Copy size={12} className={styles.restore} /> : <Square size={11} />}
      </button>
      <button type="button" aria-label="Close" className={`quiet-button ${styles.close}`} onClick={() => close()}>
        <X size={14} />
      </button>
    </div>
  )
}
