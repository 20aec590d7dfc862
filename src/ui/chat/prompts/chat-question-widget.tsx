import { Button, Checkbox, Radio } from '@mantine/core'
import type { AgentQuestion, QuestionAnswers, QuestionRequest } from '@ui/session/conversation'
import { type KeyboardEvent, useEffect, useId, useState } from 'react'
import { CodeSpans } from '../markdown/code-spans'
import styles from './prompts.module.css'

interface Props {
  request: QuestionRequest
  onAnswer(answers: QuestionAnswers): void
  /** For a form that is submitted by an outside button, which names it by `formId`. */
  hideSubmit?: boolean
  formId?: string
  onSubmittableChange?(isSubmittable: boolean): void
}

interface Choice {
  /** The chosen labels, in the order they were ticked. */
  labels: string[]
  isOther: boolean
  otherText: string
}

export function ChatQuestionWidget({ request, onAnswer, hideSubmit, formId, onSubmittableChange }: Props) {
  // By the question's record, so that a later question with the same text starts unanswered.
  const [choices, setChoices] = useState<ReadonlyMap<AgentQuestion, Choice>>(new Map())
  const fields = request.questions.map((question) => {
    const isOther = Boolean(request.preSelectOther) || question.options.length === 0
    const choice = choices.get(question) ?? { labels: [], isOther, otherText: '' }
    const typed = choice.isOther && choice.otherText.trim() ? [choice.otherText] : []
    const answer = [...choice.labels, ...typed].join(', ')
    const error = typed[0] && question.otherValidate?.(typed[0].trim())
    return { question, choice, answer, error }
  })
  const isSubmittable = fields.every(({ answer, error }) => answer.trim() && !error)
  useEffect(() => onSubmittableChange?.(isSubmittable), [isSubmittable, onSubmittableChange])

  function submit(event: { preventDefault(): void }) {
    event.preventDefault()
    if (isSubmittable) onAnswer(Object.fromEntries(fields.map(({ question, answer }) => [question.question, answer])))
  }
  function submitOnEnter(event: KeyboardEvent) {
    if (event.key === 'Enter' && !event.shiftKey && !event.nativeEvent.isComposing) submit(event)
  }

  return (
    <form id={formId} className={styles.questions} onSubmit={submit} onKeyDown={submitOnEnter}>
      {fields.map(({ question, choice, error }) => (
        <QuestionField
          key={question.question}
          question={question}
          choice={choice}
          error={error}
          onChange={(change) => setChoices(new Map(choices).set(question, { ...choice, ...change }))}
        />
      ))}
      {!hideSubmit && (
        <footer>
          <Button type="submit" disabled={!isSubmittable}>
            Submit
          </Button>
        </footer>
      )}
    </form>
  )
}

interface FieldProps {
  question: AgentQuestion
  choice: Choice
  error?: string | null
  onChange(change: Partial<Choice>): void
}

function QuestionField({ question, choice: { labels, isOther, otherText }, error, onChange }: FieldProps) {
  const { header, options, multiSelect, otherLabel } = question
  const name = useId()
  const Mark = multiSelect ? Checkbox : Radio
  const toggle = (label: string) =>
    onChange({ labels: labels.includes(label) ? labels.filter((other) => other !== label) : [...labels, label] })

  return (
    <fieldset>
      <legend>
        {header && <span className={styles.chip}>{header}</span>}
        <p>
          <CodeSpans>{question.question}</CodeSpans>
        </p>
      </legend>
      {options.map(({ label, description }) => (
        // biome-ignore lint/a11y/noLabelWithoutControl: `Mark` is the control.
        <label key={label} className={styles.option}>
          <Mark
            name={name}
            checked={labels.includes(label)}
            onChange={() => (multiSelect ? toggle(label) : onChange({ labels: [label], isOther: false }))}
          />
          <span>
            <CodeSpans>{label}</CodeSpans>
            {description && (
              <small>
                <CodeSpans>{description}</CodeSpans>
              </small>
            )}
          </span>
        </label>
      ))}
      {options.length > 0 && (
        // biome-ignore lint/a11y/noLabelWithoutControl: `Mark` is the control.
        <label className={styles.option}>
          <Mark
            name={name}
            checked={isOther}
            onChange={() => onChange(multiSelect ? { isOther: !isOther } : { isOther: true, labels: [] })}
          />
          <span>{otherLabel || 'Other'}</span>
        </label>
      )}
      {isOther && (
        <textarea
          rows={1}
          placeholder="Type your answer..."
          aria-label={question.question}
          aria-invalid={Boolean(error)}
          // biome-ignore lint/a11y/noAutofocus: the field appears in order to be typed into.
          autoFocus
          value={otherText}
          onChange={({ target }) => onChange({ otherText: target.value })}
        />
      )}
      {error && (
        <div className={styles.error} role="alert">
          {error}
        </div>
      )}
    </fieldset>
  )
}
