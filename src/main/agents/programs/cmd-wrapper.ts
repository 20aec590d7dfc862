import { readFileSync } from 'node:fs'
import { win32 } from 'node:path'

/** The script that one of npm's `.cmd` wrappers runs: unlike the wrapper it can be started without a shell. */
export function extractScriptFromCmdWrapper(cmdPath: string): string | undefined {
  let wrapper: string
  try {
    wrapper = readFileSync(cmdPath, 'utf8')
  } catch {
    return undefined
  }
  const script = /"%~?dp0%?\\([^"\r\n]+\.m?js)"/i.exec(wrapper)?.[1]
  return script && win32.join(win32.dirname(cmdPath), script)
}
