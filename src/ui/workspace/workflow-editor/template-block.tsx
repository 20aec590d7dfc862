import { Button, Textarea } from '@mantine/core'
import { documentComponents, Markdown } from '@ui/chat'
import { isMotionReduced } from '@ui/shell'
import { Pencil } from 'lucide-react'
import { useEffect, useRef } from 'react'
import { editTemplate, openSaveDialog, selectTemplate, type TemplateSegment, useWorkflowEditor } from './editor-store'
import styles from './template-block.module.css'

/** One template within a prompt: its text, or a text area while it is selected. */
export function TemplateBlock({ segment, commandFile }: { segment: TemplateSegment; commandFile: string }) {
  const { file, category, description, prUrl } = segment
  const name = segment.name || file
  const changedText = useWorkflowEditor(({ changes }) => changes.get(file)?.text)
  const isSelected = useWorkflowEditor(({ selectedFile }) => selectedFile === file)
  const text = changedText ?? segment.content
  const isChanged = changedText !== undefined
  const isPlaceholder = category === 'extension' && !text.trim()

  const block = useRef<HTMLElement>(null)
  const input = useRef<HTMLTextAreaElement>(null)
  useEffect(() => {
    if (!isSelected) return
    input.current?.focus({ preventScroll: true })
    block.current?.scrollIntoView({ block: 'center', behavior: isMotionReduced() ? 'auto' : 'smooth' })
  }, [isSelected])

  const heading = (
    <>
      {name}
      {isChanged && <span className={styles.changed} role="img" aria-label="changed" />}
      {prUrl && <span className={styles.proposed}>Applies once its pull request is merged</span>}
    </>
  )
  if (isSelected) {
    return (
      <section ref={block} className={styles.block} aria-label={name} data-selected>
        <div className={styles.header}>{heading}</div>
        <div className={styles.form}>
          {description && <p>{description}</p>}
          <Textarea
            ref={input}
            autosize
            minRows={5}
            spellCheck={false}
            aria-label={name}
            value={text}
            onChange={({ target }) => editTemplate(segment, target.value)}
          />
          <Button size="xs" disabled={!isChanged} onClick={openSaveDialog}>
            Save
          </Button>
        </div>
      </section>
    )
  }
  return (
    <section className={styles.block} aria-label={name} data-empty={isPlaceholder || undefined}>
      <button type="button" className={styles.header} onClick={() => selectTemplate(commandFile, file)}>
        {heading}
        <Pencil size={13} aria-hidden />
      </button>
      <div className={styles.text}>
        {isPlaceholder ? (
          'No custom content — click to add'
        ) : (
          <Markdown components={documentComponents}>{text}</Markdown>
        )}
      </div>
    </section>
  )
}
