import { ArrowUp, ImagePlus, Square } from 'lucide-react'
import type { ComponentProps } from 'react'
import type { useAttachments } from '../attachments/use-attachments'
import styles from './message-box.module.css'

interface BoxProps extends ComponentProps<'div'> {
  drop: Pick<ReturnType<typeof useAttachments>, 'isDragOver' | 'dropHandlers'>
}

/** The card in which a message is written: it styles the `textarea` inside it, and pictures can be dropped on it. */
export function MessageBox({ drop, className = '', children, ...box }: BoxProps) {
  return (
    <div {...box} {...drop.dropHandlers} className={`${styles.box} ${className}`}>
      {children}
      {drop.isDragOver && (
        <div className={styles.drop}>
          <ImagePlus size={16} aria-hidden />
          Drop image here
        </div>
      )}
    </div>
  )
}

export function SendButton({ disabled, onClick }: { disabled?: boolean; onClick(): void }) {
  return (
    <button type="button" className={styles.send} aria-label="Send" disabled={disabled} onClick={() => onClick()}>
      <ArrowUp size={16} strokeWidth={2.25} />
    </button>
  )
}

export function StopButton({ onClick }: { onClick(): void }) {
  return (
    // Send stood here a moment ago: the second click of a double click on it must not stop the turn.
    <button type="button" className={styles.stop} aria-label="Stop" onClick={({ detail }) => detail < 2 && onClick()}>
      <Square size={10} fill="currentColor" />
    </button>
  )
}
