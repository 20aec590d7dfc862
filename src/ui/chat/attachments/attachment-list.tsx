import type { ChatAttachment } from '@shared/chat-attachments'
import { FileText, X } from 'lucide-react'
import styles from './attachment-list.module.css'

interface Props {
  attachments: readonly ChatAttachment[]
  onRemove?(index: number): void
  onImageClick?(address: string): void
}

/** Thumbnails of pictures and tiles of pasted texts. */
export function AttachmentList({ attachments, onRemove, onImageClick }: Props) {
  if (attachments.length === 0) return null
  return (
    <ul className={styles.list} aria-label="Attachments">
      {attachments.map((attachment, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: attachments have no id, and their tiles no state.
        <li key={index}>
          <Tile attachment={attachment} onImageClick={onImageClick} />
          {onRemove && (
            <button
              type="button"
              className={styles.remove}
              aria-label="Remove attachment"
              // The second click of a double click would remove the next one, which has taken this place.
              onClick={({ detail }) => detail < 2 && onRemove(index)}
            >
              <X size={11} strokeWidth={2.5} />
            </button>
          )}
        </li>
      ))}
    </ul>
  )
}

function Tile({ attachment, onImageClick }: Pick<Props, 'onImageClick'> & { attachment: ChatAttachment }) {
  if (attachment.type === 'pasted_text') {
    return (
      <div className={styles.text}>
        <FileText size={14} />
        <span>{attachment.preview}</span>
      </div>
    )
  }
  const picture = <img className={styles.picture} src={attachment.previewUrl} alt={attachment.name} />
  if (!onImageClick) return picture
  return (
    <button type="button" className={styles.zoom} onClick={() => onImageClick(attachment.previewUrl)}>
      {picture}
    </button>
  )
}
