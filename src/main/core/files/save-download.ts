import { mkdir, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { isAbsolute, join, parse, resolve } from 'node:path'
import { runProgram } from '@main/core/environment/run-program'

/** Writes a file into the user's downloads folder and returns its path. A name that is taken gets a number. */
export async function saveDownload(fileName: string, content: Uint8Array): Promise<string> {
  const folder = await findDownloadsFolder()
  await mkdir(folder, { recursive: true })
  const { name, ext } = parse(fileName) // Drops any folders in the name.
  for (let copy = 0; ; copy++) {
    const path = join(folder, copy === 0 ? name + ext : `${name} (${copy})${ext}`)
    try {
      await writeFile(path, content, { flag: 'wx' })
      return path
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
    }
  }
}

async function findDownloadsFolder(): Promise<string> {
  const usual = join(homedir(), 'Downloads')
  if (process.platform !== 'linux') return usual
  // Linux desktops translate the folder's name. Where none is configured, the program prints the home directory.
  const { stdout } = await runProgram({ program: 'xdg-user-dir', args: ['DOWNLOAD'], options: { timeout: 5000 } })
  const configured = stdout.trim()
  return isAbsolute(configured) && resolve(configured) !== homedir() ? configured : usual
}
