import { join } from 'node:path'

/** On macOS the application bundle brings the icon. */
export function resolveWindowIcon(platform: NodeJS.Platform, resourcesPath: string): string | undefined {
  return platform === 'darwin' ? undefined : join(resourcesPath, 'icons', 'icon.png')
}
