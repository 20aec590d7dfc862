/** How the programs on this machine are found. */
export interface Programs {
  /** Rejects when there is no such program. */
  resolveBinary(name: string): Promise<string>
  findOnPath(name: string): Promise<string | undefined>
  /** "none", "chatgpt" or "apikey". */
  readCodexLogin(path: string): Promise<string>
}
