export type { Agents } from './agents'
export { extractScriptFromCmdWrapper } from './programs/cmd-wrapper'
export { type CodexLogin, readCodexLogin } from './programs/codex-login'
export { findOnPath, resolveBinary, resolveCodexBinary, resolveOpenCodeBinary } from './programs/find-program'
