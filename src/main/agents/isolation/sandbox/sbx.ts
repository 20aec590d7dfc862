import { runIsolationProgram } from '../run-isolation-program'

export const SBX_NOT_FOUND = 'sbx CLI not found — install it from https://docs.docker.com/ai/sandboxes/get-started/'
/** The path at which a sandbox can read the host's repository. */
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

/** Variables that have a meaning for `sbx` itself, which must keep the host's values. */
const READ_BY_SBX = /^(PATH|HOME|USERPROFILE|TMPDIR|TEMP|TMP|(DOCKER|XDG)_.*|.*_PROXY)$/i

interface ExecOptions {
  /** Keeps the standard input open, or gives the command a terminal. */
  mode?: '-i' | '-it'
  directory?: string
}

export function sandboxExecArgs(
  sandboxName: string,
  command: string[],
  { mode, directory, variables = [] }: ExecOptions & { variables?: string[] } = {},
): string[] {
  return [
    'exec',
    ...(mode ? [mode] : []),
    ...(directory ? ['-w', directory] : []),
    ...variables.flatMap((variable) => ['-e', variable]),
    sandboxName,
    ...command,
  ]
}

/**
 * The arguments and the environment of an `sbx` that gives the command these variables. Every user of this machine can
 * read a program's arguments, so `sbx` takes the values from its own environment.
 */
export function sandboxExecWith(
  variables: Record<string, string>,
  sandboxName: string,
  command: string[],
  options: ExecOptions,
): { args: string[]; env: Record<string, string> } {
  const names = Object.keys(variables)
  const given = names.map((name) => (READ_BY_SBX.test(name) ? `${name}=${variables[name]}` : name))
  const env = Object.fromEntries(Object.entries(variables).filter(([name]) => !READ_BY_SBX.test(name)))
  return { args: sandboxExecArgs(sandboxName, command, { ...options, variables: given }), env }
}

export type SandboxGit = (args: string[], timeout?: number) => Promise<string>

/** Runs git in a directory of a sandbox. */
export function gitInSandbox(sandboxName: string, directory: string): SandboxGit {
  return (args, timeout) => sbx(sandboxExecArgs(sandboxName, ['git', ...args], { directory }), timeout)
}
