import { homedir } from 'node:os'
import type { DesktopShell } from '@main/desktop/shell'

type Options = Parameters<DesktopShell['chooseDirectory']>[0]

/** Lets the user start looking for a directory at home. */
export function withDirectoryPickerDefaults(options: Options): Options {
  return { ...options, defaultPath: options.defaultPath || homedir() }
}
