import { X } from 'lucide-react'
import { useEffect, useRef } from 'react'
import styles from './lightbox.module.css'

/** A picture at full size over the window. */
export function Lightbox({ address, onClose }: { address: string; onClose(): void }) {
  const dialog = useRef<HTMLDialogElement>(null)
  useEffect(() => {
    const shown = dialog.current
    shown?.showModal()
    // A modal dialog that is left open in a hidden chat would block the whole window.
    return () => shown?.close()
  }, [])
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: a modal dialog closes on Escape by itself.
    <dialog
      ref={dialog}
      className={styles.lightbox}
      aria-label="Image preview"
      onClose={({ currentTarget }) => !currentTarget.open && onClose()}
      onClick={({ target, currentTarget }) => !(target instanceof HTMLImageElement) && currentTarget.close()}
    >
      <button type="button" aria-label="Close preview">
        <X size={16} />
      </button>
      <img src={address} alt="Full resolution preview" />
    </dialog>
  )
}
