import { CodeText } from '@ui/chat'
import { IconButton } from '@ui/shell'
import { SquarePen } from 'lucide-react'
import type { KeyboardEvent, ReactNode } from 'react'
import { WindowedList } from '../../tasks/windowed-list'
import { ChangeCounts } from './change-counts'
import styles from './changes.module.css'

export interface ListedFile {
  path: string
  /** The earlier path of a renamed file. */
  from?: string
  letter: string
  /** Changed lines, or a word in their place. */
  size?: { added: number; removed: number } | 'binary' | 'new'
  canOpen: boolean
}

const KINDS: Record<string, { tone: string; name: string }> = {
  A: { tone: 'added', name: 'Added' },
  U: { tone: 'added', name: 'Untracked' },
  D: { tone: 'deleted', name: 'Deleted' },
  R: { tone: 'renamed', name: 'Renamed' },
  M: { tone: 'modified', name: 'Modified' },
}

interface Props {
  files: ListedFile[]
  /** Keeps the list's scroll position while a diff covers it. */
  isCovered: boolean
  /** The row of `file` pulses, again for each new `seq`. */
  pulse?: { file: string; seq: number }
  onOpen(path: string): void
  onEdit?(path: string): void
  children?: ReactNode
}

export function FileList({ files, isCovered, pulse, onOpen, onEdit, children }: Props) {
  return (
    <div className={styles.list} inert={isCovered} data-scroller tabIndex={-1}>
      <WindowedList items={files} idOf={({ path }) => path} usualHeight={30}>
        {(file) => (
          <div className={styles.row}>
            {pulse?.file === file.path && <i key={pulse.seq} className={styles.pulse} data-pulse />}
            <button
              type="button"
              className={styles.open}
              data-path={file.path}
              disabled={!file.canOpen}
              onClick={() => onOpen(file.path)}
              onKeyDown={stepThroughRows}
            >
              <FileName file={file} />
              <FileSize file={file} />
            </button>
            {onEdit && (
              <span className={styles.edit}>
                {file.canOpen && (
                  <IconButton icon={SquarePen} label="Open in editor" size="xs" onClick={() => onEdit(file.path)} />
                )}
              </span>
            )}
          </div>
        )}
      </WindowedList>
      {children}
    </div>
  )
}

export function FileName({ file: { path, from, letter } }: { file: ListedFile }) {
  const nameStart = path.lastIndexOf('/') + 1
  const { tone = 'modified', name = 'Conflicted' } = KINDS[letter] ?? {}
  return (
    <>
      <span className={styles.letter} data-tone={tone} title={name}>
        {letter}
      </span>
      <span className={styles.path} title={from ? `${from} → ${path}` : path} data-tone={tone}>
        <span>
          {from && `${from} → `}
          {path.slice(0, nameStart)}
        </span>
        <b>
          <CodeText>{path.slice(nameStart)}</CodeText>
        </b>
      </span>
    </>
  )
}

export function FileSize({ file: { size } }: { file: ListedFile }) {
  return typeof size === 'object' ? <ChangeCounts {...size} /> : <span className={styles.counts}>{size}</span>
}

function stepThroughRows(event: KeyboardEvent<HTMLButtonElement>) {
  const step = { ArrowUp: -1, ArrowDown: 1 }[event.key]
  if (!step) return
  event.preventDefault()
  const list = event.currentTarget.closest('ul')
  const rows = [...(list?.querySelectorAll<HTMLButtonElement>('[data-path]:enabled') ?? [])]
  rows[rows.indexOf(event.currentTarget) + step]?.focus()
}
