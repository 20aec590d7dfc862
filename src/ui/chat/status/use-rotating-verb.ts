import { useEffect, useState, useSyncExternalStore } from 'react'
import { VERB_POOLS, type VerbKind } from './verb-pools'

const MORPH_STEP_MIN_MS = 15
const MORPH_STEP_MAX_MS = 40

/** A verb that turns into another every few seconds, letter by letter. No timer runs while nobody can see it. */
export function useRotatingVerb(kind: VerbKind, active: boolean): string {
  const isVisible = useSyncExternalStore(onVisibilityChange, isDocumentVisible)
  const [text, setText] = useState(() => pickVerb(VERB_POOLS[kind]))
  const animates = active && isVisible

  // biome-ignore lint/correctness/useExhaustiveDependencies(text): the rotation starts from the verb that is shown.
  useEffect(() => {
    if (!animates) return
    let target = text
    let rotation: ReturnType<typeof setTimeout>
    let step: ReturnType<typeof setTimeout>

    function morph(from: string, letters: number) {
      setText(target.slice(0, letters) + from.slice(letters))
      if (letters >= Math.max(from.length, target.length)) return
      step = setTimeout(() => morph(from, letters + 1), between(MORPH_STEP_MIN_MS, MORPH_STEP_MAX_MS))
    }
    function rotate() {
      const from = target
      target = pickVerb(VERB_POOLS[kind], from)
      morph(from, 1)
      rotation = setTimeout(rotate, verbIntervalMs(kind))
    }
    rotate()
    return () => {
      clearTimeout(rotation)
      clearTimeout(step)
      setText(target)
    }
  }, [kind, animates])

  return text
}

function pickVerb(pool: string[], current?: string): string {
  const others = pool.filter((verb) => verb !== current)
  return others[Math.floor(Math.random() * others.length)] ?? current ?? ''
}

const verbIntervalMs = (kind: VerbKind) => (kind === 'warming' ? between(3000, 5000) : between(6000, 9000))
const between = (least: number, most: number) => least + Math.random() * (most - least)
const isDocumentVisible = () => document.visibilityState !== 'hidden'

function onVisibilityChange(listener: () => void) {
  document.addEventListener('visibilitychange', listener)
  return () => document.removeEventListener('visibilitychange', listener)
}
