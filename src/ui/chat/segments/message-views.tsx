import { VisuallyHidden } from '@mantine/core'
import { FILE_MENTION_PATTERN } from '@shared/file-mentions'
import type { ChatMessage } from '@ui/session/conversation'
import { CircleAlert, CircleStop, FileText, TriangleAlert } from 'lucide-react'
import { AttachmentList } from '../attachments/attachment-list'
import { CodeSpans } from '../markdown/code-spans'
import { Markdown } from '../markdown/markdown'
import { StreamingMarkdown } from '../markdown/streaming-markdown'
import { ChatSenderRow } from './chat-sender-row'
import styles from './segments.module.css'

interface UserProps {
  message: Pick<ChatMessage, 'content' | 'attachments'>
  onImageClick?(address: string): void
}

export function UserMessage({ message: { content, attachments }, onImageClick }: UserProps) {
  return (
    <div className={styles.user}>
      <VisuallyHidden>You</VisuallyHidden>
      {attachments && <AttachmentList attachments={attachments} onImageClick={onImageClick} />}
      {content && (
        <div className={styles.bubble}>
          <CodeSpans pattern={FILE_MENTION_PATTERN}>{content}</CodeSpans>
        </div>
      )}
    </div>
  )
}

interface MessageProps {
  message: ChatMessage
  showSender: boolean
}

export function SystemMessage({ message, showSender }: MessageProps) {
  return (
    <div className={styles.notice} data-severity={message.isFailure ? 'error' : 'info'}>
      {showSender && <ChatSenderRow sender="system" time={message.timestamp} />}
      <p>{message.content}</p>
    </div>
  )
}

const SOURCE_LABELS = {
  anthropic: 'Anthropic',
  'claude-code': 'Claude Code',
  opencode: 'OpenCode',
  provider: 'Provider',
}
const SEVERITY_ICONS = { info: undefined, warn: TriangleAlert, error: CircleAlert }

/** A line of the application, or one that it passes on for another source. */
export function IvraMessage({ message, showSender }: MessageProps) {
  const { content, ivraSeverity: severity = 'info', effect, source } = message
  const sender = message.showSender !== false && <ChatSenderRow sender="ivra" />
  if (severity === 'response') {
    return (
      <div className={styles.answer}>
        {showSender && sender}
        <Markdown>{content}</Markdown>
      </div>
    )
  }
  const Icon = SEVERITY_ICONS[severity]
  return (
    <div className={styles.notice} data-severity={severity} data-effect={effect}>
      {Icon && (source || !sender) && <Icon size={14} aria-hidden />}
      {source ? <span className={styles.badge}>{SOURCE_LABELS[source]}</span> : sender}
      <p>
        <CodeSpans>{content}</CodeSpans>
      </p>
    </div>
  )
}

export function CompactBoundary({ trigger, preTokens }: { trigger: string; preTokens: number }) {
  return (
    <div className={styles.boundary}>
      <hr aria-label="Earlier conversation summarized" />
      <div>
        Earlier conversation summarized
        <small>{`${preTokens.toLocaleString()} tokens · ${trigger}`}</small>
      </div>
      <hr aria-hidden />
    </div>
  )
}

/** Stands in for the first answer while an agent reads its command. */
export function LearningBlock({ wasStopped }: { wasStopped: boolean }) {
  return wasStopped ? (
    <div className={styles.remark}>
      <CircleStop size={13} aria-hidden />
      Session interrupted
    </div>
  ) : (
    <div className={styles.shimmer} aria-hidden>
      <i />
      <i />
      <i />
    </div>
  )
}

export function ArtifactIndicator({ title, isStreaming }: { title?: string; isStreaming: boolean }) {
  const name = title || 'Untitled'
  return (
    <div className={styles.remark}>
      <FileText size={13} aria-hidden />
      {isStreaming ? `Drafting: ${name}...` : `Drafted: ${name}`}
    </div>
  )
}

export function ThinkingBlock({ text, isActive }: { text: string; isActive: boolean }) {
  return (
    <div className={styles.thinking}>
      <StreamingMarkdown text={text} isStreaming={isActive} />
      {isActive && <span className={styles.cursor} aria-hidden />}
    </div>
  )
}
