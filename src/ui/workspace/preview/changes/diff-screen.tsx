import { Loader } from '@mantine/core'
import { Banner, EmptyState, IconButton } from '@ui/shell'
import { ArrowLeft, ChevronDown, ChevronRight, ChevronUp, FileDiff } from 'lucide-react'
import { type ComponentProps, type ReactNode, useEffect, useRef } from 'react'
import styles from './changes.module.css'
import { FileName, FileSize, type ListedFile } from './file-list'

interface Props {
  file: ListedFile
  /** The list that the file was opened from. */
  files: ListedFile[]
  /** The list's name, shown as a breadcrumb in place of the back arrow. */
  crumb?: string
  /** Null goes back to the list. */
  onOpen(path: string | null): void
  children: ReactNode
}

/** One file's diff over its list, with the way back and to the neighbouring files. */
export function DiffScreen({ file, files, crumb, onOpen, children }: Props) {
  const screen = useRef<HTMLDivElement>(null)
  const openable = files.filter((other) => other.canOpen || other === file)
  const neighbour = (step: number) => openable[openable.indexOf(file) + step]?.path
  const [previous, next] = [neighbour(-1), neighbour(1)]

  // The row that had the focus is covered now.
  useEffect(() => {
    const isLost = document.activeElement === document.body || document.activeElement?.closest('[inert]')
    if (isLost) screen.current?.focus()
  })

  function goBack() {
    const list = screen.current?.parentElement
    onOpen(null)
    requestAnimationFrame(() => list?.querySelector<HTMLElement>(`[data-path="${CSS.escape(file.path)}"]`)?.focus())
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: Escape is a shortcut for the back button.
    <div ref={screen} className={styles.screen} tabIndex={-1} onKeyDown={({ key }) => key === 'Escape' && goBack()}>
      <header>
        {crumb ? (
          <>
            <button type="button" className={`quiet-button ${styles.crumb}`} onClick={goBack}>
              {crumb}
            </button>
            <ChevronRight size={13} className={styles.chevron} aria-hidden />
          </>
        ) : (
          <IconButton icon={ArrowLeft} label="Back to file list" shortcut="Esc" onClick={goBack} />
        )}
        <FileName file={file} />
        <FileSize file={file} />
        <span className={styles.steps}>
          <IconButton
            icon={ChevronUp}
            label="Previous file"
            disabled={!previous}
            onClick={() => onOpen(previous ?? null)}
          />
          <IconButton icon={ChevronDown} label="Next file" disabled={!next} onClick={() => onOpen(next ?? null)} />
        </span>
      </header>
      {children}
    </div>
  )
}

export function Loading({ children }: { children: string }) {
  return (
    <div className={styles.loading} role="status">
      <Loader size={14} color="gray" />
      {children}
    </div>
  )
}

type FailureProps = Pick<ComponentProps<typeof Banner>, 'title' | 'actions'> & { children: string }

export function Failure({ children, ...banner }: FailureProps) {
  return (
    <Banner tone="danger" className={styles.failure} {...banner}>
      {children}
    </Banner>
  )
}

/** For a diff without lines. */
export function NoLines({ file: { letter, size } }: { file: ListedFile }) {
  const [title, description] =
    size === 'binary'
      ? ['Binary file', 'Its content cannot be shown as text.']
      : letter === 'R'
        ? ['File renamed', 'None of its lines changed.']
        : ['A', 'U', 'D'].includes(letter)
          ? ['Empty file']
          : ['No changed lines', 'The file is as it was, it is binary, or only its permissions changed.']
  return <EmptyState icon={FileDiff} title={title} description={description} />
}
