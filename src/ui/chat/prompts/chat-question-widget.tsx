import { Button, Checkbox, Radio } from '@mantine/core'
import {
  type AgentQuestion,
  changeDraft,
  type QuestionAnswers,
  type QuestionRequest,
  useDraft,
} from '@ui/session/conversation'
import { isTypingElsewhere } from '@ui/shell'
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
}

export function ChatQuestionWidget({ request, onAnswer, hideSubmit, formId, onSubmittableChange }: Props) {
  // By the question's record, so that a later question with the same text starts unanswered.
  const [choices, setChoices] = useState<ReadonlyMap<AgentQuestion, Choice>>(new Map())
  const { answers, text: message } = useDraft(request.tabId)
  const fields = request.questions.map((question) => {
    const otherText = answers[question.question] ?? ''
    const isOther = Boolean(request.preSelectOther || otherText) || question.options.length === 0
    const choice = choices.get(question) ?? { labels: [], isOther }
    const typed = choice.isOther && otherText.trim() ? [otherText] : []
    const answer = [...choice.labels, ...typed].join(', ')
    const error = typed[0] && question.otherValidate?.(typed[0].trim())
    return { question, choice, otherText, answer, error }
  })
  const isSubmittable = fields.every(({ answer, error }) => answer.trim() && !error)
  useEffect(() => onSubmittableChange?.(isSubmittable), [isSubmittable, onSubmittableChange])

  function submit(event: { preventDefault(): void }) {
    event.preventDefault()
    if (!isSubmittable) return
    changeDraft(request.tabId, () => ({ answers: {} }))
    onAnswer(Object.fromEntries(fields.map(({ question, answer }) => [question.question, answer])))
  }
  function submitOnEnter(event: KeyboardEvent) {
    if (event.key === 'Enter' && !event.shiftKey && !event.nativeEvent.isComposing) submit(event)
  }

  return (
    <form id={formId} className={styles.questions} onSubmit={submit} onKeyDown={submitOnEnter}>
      {fields.map(({ question, choice, otherText, error }) => (
        <QuestionField
          key={question.question}
          question={question}
          choice={choice}
          otherText={otherText}
          error={error}
          // The end of a message that the user is writing, and its Enter, must not become the answer.
          takesFocus={choices.has(question) || !(message || otherText || isTypingElsewhere())}
          onChange={(change) => setChoices(new Map(choices).set(question, { ...choice, ...change }))}
          onType={(text) =>
            changeDraft(request.tabId, (draft) => ({ answers: { ...draft.answers, [question.question]: text } }))
          }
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
  otherText: string
  error?: string | null
  /** The text field does when it appears. */
  takesFocus: boolean
  onChange(change: Partial<Choice>): void
  onType(otherText: string): void
}

function QuestionField({ question, choice, otherText, error, takesFocus, onChange, onType }: FieldProps) {
  const { labels, isOther } = choice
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
          autoFocus={takesFocus}
          value={otherText}
          onChange={({ target }) => onType(target.value)}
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
