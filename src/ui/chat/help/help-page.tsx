import { Banner, TitleBar } from '@ui/shell'
import { ArrowRight, CircleQuestionMark } from 'lucide-react'
import { type MouseEvent, useEffect } from 'react'
import { useSearchParams } from 'react-router'
import { ChatView } from '../chat-view'
import styles from './help-page.module.css'
import { useStandaloneSdkChat } from './use-standalone-sdk-chat'

const HELP_SUGGESTIONS = [
  'How do I set up a new project?',
  'How do run configurations work?',
  'How do I plan and decompose a feature?',
  'What are guardrails and quality gates?',
]

/** The help window. The route's `q` is asked as soon as the window opens. */
export function HelpPage() {
  const question = useSearchParams()[0].get('q')
  const chat = useStandaloneSdkChat()
  const { onSend, hasSession, messages } = chat
  useEffect(() => {
    if (question) onSend(question)
  }, [question, onSend])

  return (
    <div className={styles.page}>
      {!WindowBridge.windowControls.systemFrame && <TitleBar />}
      <main>
        <ChatView
          {...chat}
          isActive
          placeholder="Ask a question about Ivra..."
          welcome={!question && <Welcome onAsk={onSend} />}
        />
      </main>
      {!hasSession && messages.length > 0 && (
        <Banner tone="neutral" className={styles.ended}>
          This conversation has ended. Close this window and open the help again to start a new one.
        </Banner>
      )}
    </div>
  )
}

function Welcome({ onAsk }: { onAsk(question: string): void }) {
  function ask(suggestion: string, { currentTarget }: MouseEvent<HTMLElement>) {
    // The suggestions go away, and would take the keyboard focus with them.
    currentTarget.closest('main')?.querySelector('textarea')?.focus()
    onAsk(suggestion)
  }

  return (
    <div className={styles.welcome}>
      <CircleQuestionMark size={22} strokeWidth={1.75} aria-hidden />
      <h1>How can we help?</h1>
      <div>
        {HELP_SUGGESTIONS.map((suggestion) => (
          <button key={suggestion} type="button" onClick={(event) => ask(suggestion, event)}>
            {suggestion}
            <ArrowRight size={14} aria-hidden />
          </button>
        ))}
      </div>
    </div>
  )
}
