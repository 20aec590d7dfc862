/** Sent to an agent in the user's name. A chat never shows them. */
export const RESUME_PROMPT = 'Resume your work from where you left off.'
export const CONTINUE_PROMPT = 'Continue from where you left off.'

/** Begins the instructions of a command that was given to a running agent. */
export const instructionsMarkOf = (command: string) => `[instructions:${command}]`
