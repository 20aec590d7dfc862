import type { ChatToolCall } from '@ui/session/conversation'
import { createStore, isMotionReduced } from '@ui/shell'
import { useLayoutEffect, useRef, useState } from 'react'

const WRITE_LINE_INTERVAL_MS = 70
const WRITE_ANIMATION_MAX_MS = 2000
const HIGHLIGHT_HOLD_MS = 150
const HIGHLIGHT_FADE_MS = 250

export type HighlightStage = 'hold' | 'fade'

/** The frame that a preview shows from `atMs` on. The last step has none: the preview shows the complete edit then. */
interface Step<Frame> {
  atMs: number
  frame?: Frame
}

/** A frame is the number of revealed lines. The newest of them holds the highlight. */
export function planWriteAnimation(lineCount: number): Step<number>[] {
  const animated = Math.min(lineCount, Math.floor(WRITE_ANIMATION_MAX_MS / WRITE_LINE_INTERVAL_MS))
  const reveals = Array.from({ length: animated }, (_, line) => ({
    atMs: line * WRITE_LINE_INTERVAL_MS,
    frame: line + 1,
  }))
  return [...reveals, { atMs: animated * WRITE_LINE_INTERVAL_MS }]
}

/** A change within one line is harder to spot, so it is held longer. */
export function planEditHighlight(isSingleLine: boolean): Step<HighlightStage>[] {
  const fadesAt = HIGHLIGHT_HOLD_MS * (isSingleLine ? 2 : 1) + HIGHLIGHT_FADE_MS
  return [{ atMs: 0, frame: 'hold' }, { atMs: fadesAt, frame: 'fade' }, { atMs: fadesAt + HIGHLIGHT_FADE_MS }]
}

/** Plays the steps once, and gives the current frame. `steps` must keep its identity. */
export function useAnimationFrame<Frame>(steps: Step<Frame>[] | undefined): Frame | undefined {
  const [frame, setFrame] = useState<Frame>()
  const played = useRef<Step<Frame>[]>(undefined)
  useLayoutEffect(() => {
    // The effect runs again whenever a hidden chat is shown.
    if (!steps || played.current === steps) return
    played.current = steps
    setFrame(steps[0]?.frame)
    const timers = steps.slice(1).map((step) => setTimeout(() => setFrame(step.frame), step.atMs))
    return () => {
      timers.forEach(clearTimeout)
      setFrame(undefined)
    }
  }, [steps])
  return frame
}

const useLatestEditStore = createStore<{ latestToolCallId?: string }>(() => ({}))

/** True for the one call of the window that was last seen to complete. Replayed calls never are. */
export function useIsLatestEdit({ id, status }: ChatToolCall): boolean {
  const [justCompleted, setJustCompleted] = useState(false)
  const previous = useRef(status)
  useLayoutEffect(() => {
    if (previous.current === 'in-progress' && status === 'completed' && !isMotionReduced()) {
      setJustCompleted(true)
      useLatestEditStore.setState({ latestToolCallId: id })
    }
    previous.current = status
  }, [id, status])
  const isLatest = useLatestEditStore(({ latestToolCallId }) => latestToolCallId === id)
  return justCompleted && isLatest
}
