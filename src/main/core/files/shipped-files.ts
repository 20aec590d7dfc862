import { createHash } from 'node:crypto'
import { readProjectFile } from './project-file'

/** The files that Ivra copies into projects and worktrees. */
export const SHIPPED_FILES = [
  '.ivra/scripts/mcp-bridge-shim.mjs',
  '.ivra/scripts/mcp-bridge-shim',
  '.claude/hooks/ivra/needs-attention.mjs',
  '.claude/hooks/ivra/permission-request.mjs',
]

/** The SHA-256 of every content that a version of Ivra has given them. Add to these when you change such a file. */
const CONTENTS = [
  '2d84b221f87a1a358b795d9e1c244f2bc8a47a7e1bc049e549570bd0f63436a6',
  '7f426d2af2731946144f3682f00d4c39eeaa610002b6e43956723f399af4ec43',
  '77f5c3b93445c77c190acee703af059e855c3dbd17998bc36af0a8e81beaacae',
  '81929711e01590388574f7287e24a726011c3820a7e0843fa79b76924da07d3b',
  'a8c24a36393ad94ab451f8966bda59d5b792011e9f71d68b44c4f66df0f9bd13',
  '639e57219e784e13b4176c739b91db714da8d36d4798a746625276d55b9ff47f',
  '99932de8a1f5d56955c7f38f7c6dea2c85d041345ad363a8939093c828586f20',
  'f352aba38a3351a5f8f2ce9b53e348a2c4218ac9cb139ec2152a9675deb96f74',
  '726c22a5aecc35a36d93cdfbd6c01d85dbf37b292c6743e2f57457c7554a1f00',
]

/** Whether a file is as a version of Ivra has written it, so that nobody's edits are in it. */
export function isShippedFile(root: string, path: string): boolean {
  if (!SHIPPED_FILES.includes(path)) return false
  try {
    const text = readProjectFile(root, path)?.replaceAll('\r\n', '\n')
    return text !== undefined && CONTENTS.includes(createHash('sha256').update(text).digest('hex'))
  } catch {
    return false // An unsafe link.
  }
}
