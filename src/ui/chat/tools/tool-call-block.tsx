import { relativeToWorktree } from '@shared/worktree-paths'
import type { ChatToolCall } from '@ui/session/conversation'
import { Check, ChevronLeft, ChevronRight, CircleAlert, CircleStop, LoaderCircle } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { CodeText } from '../markdown/direction-marks'
import styles from './tool-call.module.css'
import { ToolCallContent } from './tool-call-content'
import { toolDisplayName } from './tool-names'
import { formatToolDuration, toolCallSummary } from './tool-texts'

interface Place {
  /** Left out of the paths in the summary. */
  worktreePath?: string
}

/** A run of calls, shown one at a time. Without paging it always shows the newest. */
export function ToolCallGroup({ calls, worktreePath }: Place & { calls: readonly ChatToolCall[] }) {
  const [offset, setOffset] = useState(0)
  const index = Math.max(0, calls.length - 1 - offset)
  const call = calls[index]
  if (!call) return null
  return (
    <ToolCallBlock call={call} worktreePath={worktreePath}>
      <div className={styles.pager}>
        <button
          type="button"
          className="quiet-button"
          aria-label="Previous tool call"
          disabled={index === 0}
          onClick={() => setOffset(offset + 1)}
        >
          <ChevronLeft size={14} />
        </button>
        <span>{`${index + 1}/${calls.length}`}</span>
        <button
          type="button"
          className="quiet-button"
          aria-label="Next tool call"
          disabled={index === calls.length - 1}
          onClick={() => setOffset(Math.max(0, offset - 1))}
        >
          <ChevronRight size={14} />
        </button>
      </div>
    </ToolCallBlock>
  )
}

const STATUS_MARKS = {
  'in-progress': { Icon: LoaderCircle, label: 'Running' },
  completed: { Icon: Check, label: 'Completed' },
  stopped: { Icon: CircleStop, label: 'Stopped' },
  error: { Icon: CircleAlert, label: 'Failed' },
}

function ToolCallStatusIcon({ status }: { status: ChatToolCall['status'] }) {
  const { Icon, label } = STATUS_MARKS[status]
  return <Icon size={12} strokeWidth={2.5} className={styles.mark} data-status={status} role="img" aria-label={label} />
}

interface BlockProps extends Place {
  call: ChatToolCall
  /** Stands at the end of the header. */
  children?: ReactNode
}

/** It starts closed even when its result is a picture, which the chat already shows below it. */
export function ToolCallBlock({ call, worktreePath, children }: BlockProps) {
  const [isOpen, setIsOpen] = useState(false)
  const name = toolDisplayName(call.name)
  return (
    <div className={styles.block} data-status={call.status} data-open={isOpen || undefined}>
      <div className={styles.header}>
        <button type="button" className={styles.toggle} aria-expanded={isOpen} onClick={() => setIsOpen(!isOpen)}>
          <ChevronRight size={12} className={styles.chevron} />
          <ToolCallStatusIcon status={call.status} />
          <span className={styles.name} title={call.name}>
            {name}
          </span>
          {!isOpen && (
            <span className={styles.summary}>
              <CodeText>{summaryBesideName(call, name, worktreePath)}</CodeText>
            </span>
          )}
          {call.durationMs !== undefined && (
            <span className={styles.duration}>{formatToolDuration(call.durationMs)}</span>
          )}
        </button>
        {children}
      </div>
      {isOpen && <ToolCallContent call={call} />}
    </div>
  )
}

/** "Read  Read /home/ada/worktrees/tab-1/a.ts" becomes "Read  a.ts". */
function summaryBesideName(call: ChatToolCall, name: string, worktreePath: string | undefined): string {
  const summary = call.title || toolCallSummary(call.name, call.input)
  if (summary === name) return ''
  const rest = summary.startsWith(`${name} `) ? summary.slice(name.length + 1) : summary
  return call.input.file_path === rest ? relativeToWorktree(rest, worktreePath) : rest
}
