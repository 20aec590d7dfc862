/** Sent to an agent in the user's name. A chat never shows them. */
export const RESUME_PROMPT = 'Resume your work from where you left off.'
export const CONTINUE_PROMPT = 'Continue from where you left off.'
export const BACKGROUND_ENDED_PROMPT =
  'A restart has ended your background commands and sub-agents. If you were waiting for them, start again what you still need, and go on. If you were waiting for an answer from the user, go on waiting for it.'
export const UNATTENDED_PROMPTS = [RESUME_PROMPT, CONTINUE_PROMPT, BACKGROUND_ENDED_PROMPT]

/** Begins the instructions of a command that was given to a running agent. */
export const instructionsMarkOf = (command: string) => `[instructions:${command}]`
