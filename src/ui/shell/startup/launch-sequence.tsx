import { useState } from 'react'
import type { LaunchStep } from './launch-steps'

interface Props {
  steps: LaunchStep[]
  error?: { stepKey: string; message: string }
}

/** A list of steps, drawn as the boot skeleton draws it; the styles are in boot.css. */
export function LaunchSequence({ steps, error }: Props) {
  const [continuesOther] = useState(isOtherShown)
  const active = steps.find(({ complete }) => !complete)

  const stateOf = (step: LaunchStep) => {
    if (step.key === error?.stepKey) return 'error'
    if (step.complete) return 'complete'
    return step === active ? 'active' : 'upcoming'
  }

  return (
    <div className={continuesOther ? 'launch' : 'launch launch-appearing'}>
      <ol className="launch-steps">
        {steps.map((step) => (
          <li key={step.key} data-state={stateOf(step)} aria-current={step === active ? 'step' : undefined}>
            <i ref={turnInStep} />
            <span>{step.label}</span>
          </li>
        ))}
      </ol>
      {error && (
        <p className="launch-error" role="alert">
          {error.message}
        </p>
      )}
    </div>
  )
}

/** The boot skeleton's list, or that of the page before. */
function isOtherShown() {
  return [...document.querySelectorAll<HTMLElement>('.launch')].some(({ offsetParent }) => offsetParent)
}

/** Lets the spinner go on at the angle at which the skeleton's is. */
function turnInStep(indicator: HTMLElement | null) {
  const skeletons = document.querySelector('#boot-skeleton [data-state="active"] i')
  const [turning] = skeletons?.getAnimations({ subtree: true }) ?? []
  const [own] = indicator?.getAnimations({ subtree: true }) ?? []
  if (turning && own) own.startTime = turning.startTime
}
