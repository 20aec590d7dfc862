import type { SecretCipher, SecretStore } from '../../src/main/desktop/shell'

/** For tests whose accounts may be encrypted with a key file. */
export const withoutKeyStore: SecretStore = { open: () => Promise.reject(new Error('There is no key store')) }

/** The system's key store, which can be out of reach. */
export function createKeyStore() {
  const cipher: SecretCipher = {
    encryptString: (text) => Buffer.from(`sealed ${text}`),
    decryptString(bytes) {
      const text = Buffer.from(bytes).toString()
      if (!text.startsWith('sealed ')) throw new Error('The key store does not open this')
      return text.slice('sealed '.length)
    },
  }
  const keyStore = {
    isLocked: false,
    async open() {
      if (keyStore.isLocked) throw new Error('The key store is locked')
      return cipher
    },
  }
  return keyStore
}
