/** Runs a program in a directory of a sandbox, for ten seconds at most, and gives its output. */
export type RunInSandbox = (sandboxName: string, directory: string, command: string[]) => Promise<string>
