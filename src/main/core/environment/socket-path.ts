import { createHash } from 'node:crypto'
import { lstatSync, mkdirSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

/** Systems cut longer paths of sockets off, or refuse them. */
const MAX_SOCKET_PATH_LENGTH = 103

/** The path of the agent bridge's socket. It depends only on the data directory. */
export function resolveSocketPath(dataDir: string, platform: NodeJS.Platform): string {
  const digest = createHash('sha1').update(dataDir).digest('hex').slice(0, 8)
  if (platform === 'win32') return `\\\\.\\pipe\\havrindel-${digest}`

  const path = join(dataDir, 'mcp-bridge.sock')
  if (Buffer.byteLength(path) <= MAX_SOCKET_PATH_LENGTH) return path
  return join(ownFolderIn(tmpdir()), `havrindel-${digest}.sock`)
}

/** Checks the folder's owner: another user could have created it first, to answer the agents' calls. */
function ownFolderIn(temporaryFolder: string): string {
  const userId = process.getuid?.()
  const folder = join(temporaryFolder, `ivra-${userId}`)
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  const found = lstatSync(folder)
  if (!found.isDirectory() || found.uid !== userId) {
    throw new Error(
      `The folder for the agent bridge is not your own: ${folder}. Remove it, or use a shorter data path.`,
    )
  }
  return folder
}
