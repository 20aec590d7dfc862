import { AppIcon } from '@ui/shell'
import { CornerDownRight, Info, Sparkles, User } from 'lucide-react'
import styles from './segments.module.css'

const SENDERS = {
  user: { icon: <User size={13} />, name: 'You' },
  assistant: { icon: <Sparkles size={13} />, name: 'Claude' },
  'sub-agent': { icon: <CornerDownRight size={13} />, name: 'Sub-agent' },
  ivra: { icon: <AppIcon size={16} />, name: 'Ivra' },
  system: { icon: <Info size={13} />, name: 'System' },
}

interface Props {
  sender: keyof typeof SENDERS
  time?: Date
  /** Replaces the assistant's name. */
  modelName?: string
}

export function ChatSenderRow({ sender, time, modelName }: Props) {
  const { icon, name } = SENDERS[sender]
  return (
    <div className={styles.sender} data-sender={sender}>
      <span aria-hidden>{icon}</span>
      {(sender === 'assistant' && modelName) || name}
      {time && <time>{time.toLocaleTimeString(undefined, { hour: 'numeric', minute: '2-digit' })}</time>}
    </div>
  )
}
