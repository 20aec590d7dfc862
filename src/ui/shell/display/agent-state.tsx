import classes from './agent-state.module.css'

/** `attention` means that the agent waits for the user. */
export type AgentState = 'idle' | 'working' | 'reviewing' | 'attention' | 'done' | 'failed'

interface AgentStateDotProps {
  state: AgentState
  /** For screen readers, where no text beside the dot says the same. */
  label?: string
  /** Replaces the state's colour, for example by that of a workflow status. */
  color?: string
}

/** An 8px dot: hollow when idle, pulsing while the agent works or reviews. */
export function AgentStateDot({ state, label, color }: AgentStateDotProps) {
  const name = label ? { role: 'img', 'aria-label': label } : { 'aria-hidden': true }
  return <span className={classes.dot} data-state={state} style={{ color }} {...name} />
}
