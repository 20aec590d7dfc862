export { adoptTerminals, followTerminals, useTerminalAgentStatus } from './follow-terminals'
export { sendToTerminalAgent, stopTerminalAgent } from './headless-chat'
export { startLineOf, typeAtShellPrompt, wrapRunCommand } from './shell-lines'
export { replaceTerminalOutput, showTerminalOutput, type TerminalScreen } from './terminal-output'
