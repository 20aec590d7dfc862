import { readFileSync } from 'node:fs'
import { win32 } from 'node:path'

/** The script or program that one of npm's `.cmd` wrappers runs: unlike the wrapper it can be started without a shell. */
export function findTargetOfCmdWrapper(cmdPath: string): string | undefined {
  let wrapper: string
  try {
    wrapper = readFileSync(cmdPath, 'utf8')
  } catch {
    return undefined
  }
  // The wrapper of a script also names the `node.exe` beside it, but gives it the script and not the arguments.
  const target = /"%~?dp0%?\\([^"\r\n]+\.(?:[cm]?js|exe))"\s+%\*/i.exec(wrapper)?.[1]
  return target && win32.join(win32.dirname(cmdPath), target)
}
