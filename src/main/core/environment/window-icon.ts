import { join } from 'node:path'

/** On macOS the application bundle brings the icon. */
export function resolveWindowIcon(
  platform: NodeJS.Platform,
  isPackaged: boolean,
  appPath: string,
  scriptFolder = import.meta.dirname,
): string | undefined {
  if (platform === 'darwin') return undefined
  const root = isPackaged ? appPath : join(scriptFolder, '..', '..')
  return join(root, 'resources', 'icons', 'icon.png')
}
