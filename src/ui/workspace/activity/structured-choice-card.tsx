import { Select, Tooltip } from '@mantine/core'
import { OTHER_LABEL, type StructuredChoice, useStructuredChoiceStore } from '@ui/session/conversation'
import { handleTabClick } from '@ui/session/tabs'
import { memo } from 'react'
import styles from './activity.module.css'
import { ActivityIcon } from './activity-icon'
import { RelativeTime } from './relative-time'

const MAX_BUTTONS = 3

export const StructuredChoiceCard = memo(function StructuredChoiceCard({ choice }: { choice: StructuredChoice }) {
  const isAnswered = choice.answeredLabel !== undefined
  const { needsForm, options } = choice
  const Answers = needsForm ? OpenFormButton : options.length > MAX_BUTTONS ? AnswerList : AnswerButtons
  return (
    <li className={styles.card} data-waiting={!isAnswered || undefined}>
      <div className={styles.header}>
        <ActivityIcon kind="structured_choice" muted={isAnswered} />
        <button type="button" className={styles.title} onClick={() => answer(choice, OTHER_LABEL)}>
          {choice.tabName}
        </button>
        <RelativeTime time={choice.receivedAt} />
      </div>
      <div className={styles.question}>{choice.question}</div>
      <Answers choice={choice} />
    </li>
  )
})

function OpenFormButton({ choice: { tabId, request } }: { choice: StructuredChoice }) {
  const count = request?.questions.length ?? 0
  const label = count > 1 ? `Answer ${count} questions…` : 'Answer…'
  return (
    <div className={styles.options}>
      <button type="button" className={styles.option} disabled={!request} onClick={() => handleTabClick({ id: tabId })}>
        {request ? label : 'Answered'}
      </button>
    </div>
  )
}

function AnswerButtons({ choice }: { choice: StructuredChoice }) {
  const isAnswered = choice.answeredLabel !== undefined
  return (
    <div className={styles.options}>
      {choice.options.map(({ label, description }) => (
        <Tooltip key={label} label={description} disabled={!description} position="left" multiline maw={280}>
          <button
            type="button"
            className={styles.option}
            disabled={isAnswered}
            aria-pressed={isAnswered ? label === choice.answeredLabel : undefined}
            onClick={() => answer(choice, label)}
          >
            {label}
          </button>
        </Tooltip>
      ))}
      {!isAnswered && (
        <button type="button" className={styles.option} data-quiet onClick={() => answer(choice, OTHER_LABEL)}>
          Other…
        </button>
      )}
    </div>
  )
}

function AnswerList({ choice }: { choice: StructuredChoice }) {
  // Mantine refuses a list that holds a value twice.
  const labels = [...new Set(choice.options.map(({ label }) => label))]
  return (
    <Select
      size="xs"
      aria-label={choice.question}
      placeholder="Select…"
      data={[...labels, { value: OTHER_LABEL, label: 'Other…' }]}
      value={choice.answeredLabel ?? null}
      disabled={choice.answeredLabel !== undefined}
      onChange={(label) => label && answer(choice, label)}
    />
  )
}

/** A free-text answer is typed in the tab's chat. */
function answer({ tabId, question, needsForm }: StructuredChoice, label: string): void {
  const { answerChoice, selectOther } = useStructuredChoiceStore.getState()
  if (label === OTHER_LABEL) {
    if (!needsForm) selectOther(tabId)
    handleTabClick({ id: tabId })
  } else answerChoice(tabId, question, label)
}
