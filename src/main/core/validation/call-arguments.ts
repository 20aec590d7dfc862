/*
 * Guards for arguments that come from pages: each returns nothing when the value is acceptable and
 * throws an `IpcValidationError` naming the refused value or size otherwise. They change nothing,
 * so a caller has to run them before it uses the argument.
 */
import { realpathSync } from 'node:fs'
import { sep } from 'node:path'

/** A page asked for more than it may have; the message says what was refused. */
export class IpcValidationError extends Error {
  override name = 'IpcValidationError'
}

const ALLOWED_GIT_SUBCOMMANDS = new Set(['branch', 'checkout', 'fetch', 'merge', 'push', 'remote'])

export function assertAllowedCommand(program: string, args: string[]): void {
  if (program !== 'git') throw new IpcValidationError(`Program not allowed: ${program}`)
  const [subcommand] = args
  // The subcommand must come first: `['-c', 'x=y', 'fetch']` is refused because of `-c`.
  if (subcommand === undefined || !ALLOWED_GIT_SUBCOMMANDS.has(subcommand)) {
    throw new IpcValidationError(`Git subcommand not allowed: ${subcommand ?? '(none)'}`)
  }
}

/** Compares real paths, so that a link inside the root cannot lead out of it. */
export function assertWithinRoot(path: string, root: string): void {
  // Resolved before the root, so when both are missing the message names the path.
  const realPath = resolveOr(path, `Path does not exist or is not accessible: ${path}`)
  const realRoot = resolveOr(root, `Root path does not exist: ${root}`)
  // With the separator, `/a/trees` does not match `/a/trees-of-others`. The root `/` already ends
  // in one, and `//` would match no path.
  const inside = realRoot.endsWith(sep) ? realRoot : realRoot + sep
  if (realPath !== realRoot && !realPath.startsWith(inside)) {
    throw new IpcValidationError(`Path ${path} is outside allowed root ${root}`)
  }
}

export function assertHttpsUrl(url: string): void {
  if (!URL.canParse(url)) throw new IpcValidationError(`Invalid URL: ${url}`)
  const { protocol } = new URL(url)
  if (protocol !== 'https:') throw new IpcValidationError(`URL protocol must be https, got: ${protocol}`)
}

export function assertMaxBytes(bytes: Uint8Array, maximum: number): void {
  // The maximum itself is still accepted.
  if (bytes.byteLength > maximum) {
    throw new IpcValidationError(`Payload size ${bytes.byteLength} exceeds maximum ${maximum} bytes`)
  }
}

function resolveOr(path: string, refusal: string): string {
  try {
    return realpathSync(path)
  } catch {
    throw new IpcValidationError(refusal)
  }
}
