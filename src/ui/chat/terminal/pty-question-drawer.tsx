import { Button, Group } from '@mantine/core'
import type { QuestionAnswers, QuestionRequest } from '@ui/session/conversation'
import { isTypingElsewhere } from '@ui/shell'
import { useEffect, useId, useRef, useState } from 'react'
import { ChatQuestionWidget } from '../prompts/chat-question-widget'
import styles from './terminal.module.css'

interface Props {
  request: QuestionRequest
  onAnswer(answers: QuestionAnswers): void
  onCancel(): void
}

const PTY_DRAWER_CLOSE_MS = 150

/** An agent's question, over its terminal. */
export function PtyQuestionDrawer({ request, onAnswer, onCancel }: Props) {
  const formId = useId()
  const drawer = useRef<HTMLElement>(null)
  const [isSubmittable, setSubmittable] = useState(false)
  const [closing, setClosing] = useState<{ request: QuestionRequest; finish(): void }>()
  const isClosing = closing?.request === request
  const close = (finish: () => void) => isClosing || setClosing({ request, finish })

  useEffect(() => {
    if (!isTypingElsewhere()) drawer.current?.focus()
  }, [])
  useEffect(() => {
    if (!isClosing) return
    const timer = setTimeout(closing.finish, PTY_DRAWER_CLOSE_MS)
    return () => clearTimeout(timer)
  }, [isClosing, closing])

  return (
    <section
      ref={drawer}
      className={styles.drawer}
      aria-label="Question"
      tabIndex={-1}
      data-closing={isClosing || undefined}
    >
      <ChatQuestionWidget
        request={request}
        hideSubmit
        formId={formId}
        onSubmittableChange={setSubmittable}
        onAnswer={(answers) => close(() => onAnswer(answers))}
      />
      <Group justify="flex-end" gap="sm">
        <Button variant="default" onClick={() => close(onCancel)}>
          Cancel
        </Button>
        <Button type="submit" form={formId} disabled={!isSubmittable}>
          Submit
        </Button>
      </Group>
    </section>
  )
}
