/*
 * Draws the frame of a file card and the numbered code rows inside it. Rows appear as plain text
 * at first and change to highlighted markup once the highlighter has loaded. Both forms pass
 * through the handling of direction marks, as does the file name in the header. The caller decides
 * which rows count as inserted and at which stage their highlight is; here that only becomes a
 * data attribute.
 */
import type { LucideIcon } from 'lucide-react'
import { type CSSProperties, type ReactNode, useMemo } from 'react'
import { CodeText, markDirections } from '../markdown/direction-marks'
import { useHighlighter } from '../markdown/use-highlighter'
import type { HighlightStage } from './edit-animation'
import styles from './file-preview.module.css'

interface PreviewProps {
  icon: LucideIcon
  path: string
  /** The path as it is shown. */
  label: string
  buttons?: ReactNode
  children?: ReactNode
}

/** A card with a file's name above its content. */
export function FilePreview({ icon: Icon, path, label, buttons, children }: PreviewProps) {
  // For "src/a.ts" this is 4, which splits it into "src/" and "a.ts". Without a slash it is 0, and
  // the whole label is the name.
  const nameStart = label.lastIndexOf('/') + 1
  return (
    <div className={styles.preview}>
      <div className={styles.header}>
        <Icon size={13} aria-hidden />
        <span className={styles.path} title={path}>
          <span>{label.slice(0, nameStart)}</span>
          <b>
            <CodeText>{label.slice(nameStart)}</CodeText>
          </b>
        </span>
        {buttons}
      </div>
      {children}
    </div>
  )
}

interface LinesProps {
  path: string
  startLine: number
  lines: readonly string[]
  /** Keeps the height of this many rows while there are fewer. */
  reservedRows?: number
  /** The rows that the call inserted; `end` is exclusive. */
  inserted?: { start: number; end: number }
  /**
   * Without a stage, inserted rows are still marked, with an empty value.
   */
  stage?: HighlightStage
}

export function NumberedLines({ path, startLine, lines, reservedRows = 0, inserted, stage }: LinesProps) {
  const highlighter = useHighlighter()
  // Depends on the identity of the lines, so callers should pass the same array while the content
  // is the same. The result has one entry for each row, and is undefined until the highlighter is
  // there.
  const markup = useMemo(() => highlighter?.highlightLines(lines, path).map(markDirections), [highlighter, lines, path])
  const size = { '--rows': reservedRows, '--digits': String(startLine + lines.length).length } as CSSProperties
  return (
    <div className={styles.scroller}>
      <div className={styles.lines} style={size}>
        {lines.map((line, index) => {
          const number = startLine + index
          const html = markup?.[index]
          const isInserted = inserted && index >= inserted.start && index < inserted.end
          return (
            <div key={number} data-line={number} data-inserted={isInserted ? (stage ?? '') : undefined}>
              {html === undefined ? (
                <code>
                  <CodeText>{line}</CodeText>
                </code>
              ) : (
                // biome-ignore lint/security/noDangerouslySetInnerHtml: the highlighter escapes the code.
                <code dangerouslySetInnerHTML={{ __html: html }} />
              )}
            </div>
          )
        })}
      </div>
    </div>
  )
}
