export type { Agents } from './agents'
export { createAgents } from './create-agents'
export { extractScriptFromCmdWrapper } from './programs/cmd-wrapper'
export { type CodexLogin, readCodexLogin } from './programs/codex-login'
export {
  findOnPath,
  findOnPath,
  resolveBinary,
  resolveBinary,
  resolveCodexBinary,
  resolveOpenCodeBinary,
} from './programs/find-program'
export { registerPrFlowHandlers } from './pull-request-flow/pull-request-flow'
