/*
 * Shows the agents' permission requests while the tour covers the usual view. The inline and the
 * floating component read the same condition and return opposite results, so a request is drawn by
 * one of them and not by both. Each request becomes a card with its buttons, and an answer goes to
 * the prompt store, whose change renders the list again.
 */
import { Button } from '@mantine/core'
import { type PermissionPrompt, usePermissionPromptStore } from '@ui/session/conversation'
import { AgentStateDot } from '@ui/shell'
import type { ReactNode } from 'react'
import { AlwaysAllowButton } from '../activity'
import styles from './tour.module.css'
import { STEP } from './tour-progress'
import { useTourStore } from './tour-store'

/** In the steps that have room for them, prompts stand inside the step. */
export function TourInlinePrompts() {
  return useArePromptsInline() ? <AllPrompts className={styles.prompts} /> : null
}

/**
 * Covers the steps outside the inline range, such as 0 to 2 and 9.
 */
export function TourFloatingPrompts() {
  return useArePromptsInline() ? null : <AllPrompts className={`${styles.prompts} ${styles.floating}`} />
}

export function PromptCard({ prompt, children }: { prompt: PermissionPrompt; children: ReactNode }) {
  return (
    <section className={styles.prompt} aria-label={`${prompt.tabName} asks for permission`}>
      <header>
        <AgentStateDot state="attention" />
        <strong>{prompt.tabName}</strong>
      </header>
      <div className={styles.summary}>{prompt.summary}</div>
      {children}
    </section>
  )
}

/**
 * Denying is left to the caller, while allowing once goes straight to the store.
 */
export function PromptButtons({ prompt, onDeny }: { prompt: PermissionPrompt; onDeny(): void }) {
  const { tabId, toolUseID } = prompt
  // Read without subscribing, since only the action is needed and the prompt comes from the props.
  const { approvePrompt } = usePermissionPromptStore.getState()
  return (
    <div className={styles.buttons}>
      <AlwaysAllowButton prompt={prompt} />
      <Button variant="default" size="compact-xs" onClick={onDeny}>
        Deny
      </Button>
      <Button size="compact-xs" onClick={() => approvePrompt(tabId, toolUseID)}>
        Allow once
      </Button>
    </div>
  )
}

function AllPrompts({ className }: { className: string | undefined }) {
  const { prompts, denyPrompt } = usePermissionPromptStore()
  if (prompts.size === 0) return null
  // The store keeps a list of prompts under each map entry, hence the flattening. The key joins
  // the tab and the tool use, which together also address the prompt when it is answered.
  return (
    <div className={className}>
      {[...prompts.values()].flat().map((prompt) => (
        <PromptCard key={`${prompt.tabId} ${prompt.toolUseID}`} prompt={prompt}>
          <PromptButtons prompt={prompt} onDeny={() => denyPrompt(prompt.tabId, prompt.toolUseID)} />
        </PromptCard>
      ))}
    </div>
  )
}

/**
 * True from position 3 to 8, both included. The selector yields a boolean, so moving from 4 to 5
 * renders nothing again here, while 8 to 9 does.
 */
const useArePromptsInline = () =>
  useTourStore(({ currentStep: step }) => step !== null && step >= STEP.workersWait && step <= STEP.devServer)
