import { createCipheriv, createDecipheriv, createHash, randomBytes, randomUUID } from 'node:crypto'
import { existsSync, linkSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { hostname, userInfo } from 'node:os'
import type { SecretCipher } from '@main/desktop/shell'
import { setAside } from './set-aside'

const NONCE_LENGTH = 12
const TAG_LENGTH = 16
const KEY_LENGTH = 32

/**
 * Encrypts where the operating system cannot, with a random key in a file of its own. What was encrypted with the
 * earlier key, which anyone could derive from the names of machine and user, still opens.
 */
export function createFallbackCipher(keyPath: string): SecretCipher {
  return {
    encryptString: (text) => encrypt(text, readKey(keyPath) ?? makeKey(keyPath)),
    decryptString(bytes) {
      const key = readKey(keyPath)
      try {
        if (key) return decrypt(bytes, key)
      } catch {
        // The text was encrypted with another key.
      }
      return decrypt(bytes, derivedKey())
    },
  }
}

function encrypt(text: string, key: Uint8Array): Uint8Array {
  const nonce = randomBytes(NONCE_LENGTH)
  const cipher = createCipheriv('aes-256-gcm', key, nonce)
  const encrypted = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
  return Buffer.concat([nonce, cipher.getAuthTag(), encrypted])
}

function decrypt(bytes: Uint8Array, key: Uint8Array): string {
  const encryptedFrom = NONCE_LENGTH + TAG_LENGTH
  const decipher = createDecipheriv('aes-256-gcm', key, bytes.subarray(0, NONCE_LENGTH), { authTagLength: TAG_LENGTH })
  decipher.setAuthTag(bytes.subarray(NONCE_LENGTH, encryptedFrom))
  return decipher.update(bytes.subarray(encryptedFrom), undefined, 'utf8') + decipher.final('utf8')
}

function derivedKey(): Uint8Array {
  return createHash('sha256').update(`${hostname()}${userInfo().username}ivra-credential-fallback-salt`).digest()
}

/** Nothing when there is no key yet, or only a damaged one. A key that may not be read now is an error. */
function readKey(path: string): Uint8Array | undefined {
  try {
    const key = readFileSync(path)
    return key.length === KEY_LENGTH ? key : undefined
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined
    throw error
  }
}

function makeKey(path: string): Uint8Array {
  if (existsSync(path)) setAside(path)
  const temporary = `${path}.${randomUUID()}`
  try {
    writeFileSync(temporary, randomBytes(KEY_LENGTH), { mode: 0o600, flush: true })
    // Unlike a rename this never replaces the key that another process has made in the meantime.
    linkSync(temporary, path)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
  } finally {
    rmSync(temporary, { force: true })
  }
  const key = readKey(path)
  if (!key) throw new Error(`The key of the stored accounts cannot be read: ${path}`)
  return key
}
