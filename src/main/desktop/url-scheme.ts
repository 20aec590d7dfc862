import { execFile } from 'node:child_process'
import { mkdir, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'

const run = promisify(execFile)

/**
 * Has the system open links of a scheme by starting this program again as it was started now, so that the link reaches
 * the process on the same data directory. macOS takes this from the application's bundle only.
 */
export async function registerUrlScheme(scheme: string, appName: string, argv: string[]): Promise<boolean> {
  if (process.platform === 'darwin') return false
  const command = [process.execPath, ...process.execArgv, process.argv[1] ?? '', ...argv].filter(
    (argument) => argument && !argument.startsWith(`${scheme}://`),
  )
  if (process.platform === 'win32') await registerInRegistry(scheme, appName, command)
  else await registerWithDesktopFile(scheme, appName, command)
  return true
}

async function registerInRegistry(scheme: string, appName: string, command: string[]): Promise<void> {
  const key = `HKCU\\Software\\Classes\\${scheme}`
  const line = [...command, '%1'].map((argument) => `"${argument}"`).join(' ')
  await run('reg', ['add', key, '/ve', '/d', `URL:${appName}`, '/f'])
  await run('reg', ['add', key, '/v', 'URL Protocol', '/d', '', '/f'])
  await run('reg', ['add', `${key}\\shell\\open\\command`, '/ve', '/d', line, '/f'])
}

async function registerWithDesktopFile(scheme: string, appName: string, command: string[]): Promise<void> {
  const folder = join(process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share'), 'applications')
  const name = `${scheme}-links.desktop`
  const type = `x-scheme-handler/${scheme}`
  await mkdir(folder, { recursive: true })
  // On desktops that it does not know, such as i3 and Sway, `xdg-open` reads the desktop file itself: it splits the command
  // at every blank and keeps the quotes. So the command stands in a script, whose own path needs no quotes.
  const script = join(folder, `${scheme}-links.sh`)
  await writeFile(script, `exec ${command.map(quoteForShell).join(' ')} "$@"\n`)
  await writeFile(join(folder, name), desktopFile(appName, type, script))
  await run('xdg-mime', ['default', name, type])
}

function desktopFile(appName: string, type: string, script: string): string {
  return [
    '[Desktop Entry]',
    'Type=Application',
    `Name=${appName}`,
    `Exec=sh ${quoteForExec(script)} %u`,
    `MimeType=${type};`,
    'NoDisplay=true',
    '',
  ].join('\n')
}

const quoteForShell = (argument: string) => `'${argument.replaceAll("'", "'\\''")}'`

/** The file's own rules: a quoted argument, then the escapes of a string value, and "%" begins a field. */
function quoteForExec(argument: string): string {
  const literal = argument.replaceAll('%', '%%')
  if (!/[\s"'`$\\<>~|&;*?#()]/.test(argument)) return literal
  return `"${literal.replace(/["`$\\]/g, '\\$&').replaceAll('\\', '\\\\')}"`
}
