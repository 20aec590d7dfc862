import { execFile } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'

const root = join(import.meta.dirname, '../..')

/**
 * The folder of a package with an agent program. These have hundreds of megabytes, so they are no dependencies: the
 * first test that needs one fetches it from the package registry into `.cache/<program>`.
 */
export async function fetchPackage(program: string, name: string, version: string): Promise<string> {
  const cache = join(root, '.cache', program)
  const folder = join(cache, version, 'node_modules', name)
  if (existsSync(folder)) return folder

  mkdirSync(cache, { recursive: true })
  const place = mkdtempSync(join(cache, 'new-'))
  await promisify(execFile)('npm', ['install', '--prefix', place, '--no-save', `${name}@${version}`], {
    shell: process.platform === 'win32',
  })
  try {
    renameSync(place, join(cache, version))
  } catch {
    rmSync(place, { recursive: true }) // Another test has been faster.
  }
  for (const other of readdirSync(cache)) {
    if (/^\d/.test(other) && other !== version) rmSync(join(cache, other), { recursive: true })
  }
  return folder
}

export function installedVersionOf(name: string): string {
  return JSON.parse(readFileSync(join(root, 'node_modules', name, 'package.json'), 'utf8')).version
}

export const executable = (name: string) => (process.platform === 'win32' ? `${name}.exe` : name)
