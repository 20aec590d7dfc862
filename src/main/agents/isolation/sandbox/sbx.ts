import { runIsolationProgram } from '../run-isolation-program'

export const SBX_NOT_FOUND = 'sbx CLI not found — install it from https://docs.docker.com/ai/sandboxes/get-started/'
/** Where a sandbox can read the host's repository. */
export const SOURCE_MOUNT = '/run/sandbox/source'

/** Only against a hung `sbx`, which would block its tab's queue and the quit for ever. */
const DEFAULT_TIMEOUT_MS = 300_000

/** The git remote of the host's repository that leads to the sandbox's clone. */
export const remoteNameOf = (sandboxName: string) => `sandbox-${sandboxName}`

/** A host path as a sandbox sees it: `C:\x\y` is `/c/x/y`. */
export function toSandboxPath(path: string): string {
  const [, drive, rest = ''] = /^([a-z]):[\\/](.*)$/is.exec(path) ?? []
  return drive ? `/${drive.toLowerCase()}/${rest.replaceAll('\\', '/')}` : path
}

/** Gives the standard output; throws a `ProgramError`. */
export async function sbx(args: string[], timeout = DEFAULT_TIMEOUT_MS): Promise<string> {
  return (await runIsolationProgram('sbx', args, { timeout })).stdout
}

interface ExecOptions {
  /** Keeps the standard input open, or gives the command a terminal. */
  mode?: '-i' | '-it'
  directory?: string
  variables?: Record<string, string>
}

export function sandboxExecArgs(sandboxName: string, command: string[], options: ExecOptions = {}): string[] {
  const { mode, directory, variables = {} } = options
  return [
    'exec',
    ...(mode ? [mode] : []),
    ...(directory ? ['-w', directory] : []),
    ...Object.entries(variables).flatMap(([name, value]) => ['-e', `${name}=${value}`]),
    sandboxName,
    ...command,
  ]
}

export type SandboxGit = (args: string[], timeout?: number) => Promise<string>

/** Runs git in a directory of a sandbox. */
export function gitInSandbox(sandboxName: string, directory: string): SandboxGit {
  return (args, timeout) => sbx(sandboxExecArgs(sandboxName, ['git', ...args], { directory }), timeout)
}
