import { createCipheriv, createHash } from 'node:crypto'
import { existsSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { hostname, userInfo } from 'node:os'
import { join } from 'node:path'
import { create, toBinary } from '@bufbuild/protobuf'
import type { SecretStore } from '@main/desktop/shell'
import { type Credentials, CredentialsSchema } from '@shared/schema/havrindel/v1/credential_pb'
import { describe, expect, it } from 'vitest'
import { createKeyStore, withoutKeyStore } from '../../../../test/builders/key-store'
import { temporaryFolder } from '../../../../test/builders/temporary-folder'
import { computeCodeChallenge, generateCodeVerifier } from '../oauth/pkce'
import { loadCredentials, resolveStorage, saveCredentials } from './credential-store'

const accounts = (token: string) => create(CredentialsSchema, { providers: { github: { token } }, otlpAuthHeader: 'é' })

async function startRun(folder: string, keyStore: SecretStore) {
  const path = join(folder, 'credentials.bin')
  const { effective, nativeAvailable } = await resolveStorage(keyStore, path)
  return {
    nativeAvailable,
    load: () => loadCredentials(path, effective),
    save: (credentials: Credentials) => saveCredentials(credentials, path, effective, true),
  }
}

describe('stored accounts', () => {
  it.each([
    { name: 'the key store', native: createKeyStore(), files: ['credentials.bin'] },
    { name: 'a key file', native: withoutKeyStore, files: ['credentials.bin', 'credentials.key'] },
  ])('come back in the next run with $name', async ({ native, files }) => {
    const folder = temporaryFolder()
    const next = () => startRun(folder, native)
    expect(await next().then((run) => run.load())).toEqual(create(CredentialsSchema))
    expect(readdirSync(folder)).toEqual([])

    await next().then((run) => run.save(accounts('first')))
    await next().then((run) => run.save(accounts('second')))

    expect(await next().then((run) => run.load())).toEqual(accounts('second'))
    expect(readdirSync(folder)).toEqual(files)
    for (const file of process.platform === 'win32' ? [] : files) {
      expect(statSync(join(folder, file)).mode & 0o777).toBe(0o600)
    }
  })

  it('open although the key store was out of reach when they were saved', async () => {
    const folder = temporaryFolder()
    await startRun(folder, withoutKeyStore).then((run) => run.save(accounts('kept')))
    const run = await startRun(folder, createKeyStore())
    expect(run.nativeAvailable).toBe(true)
    expect(run.load()).toEqual(accounts('kept'))
  })

  it('are kept aside when they cannot be read while others are saved', async () => {
    const folder = temporaryFolder()
    const path = join(folder, 'credentials.bin')
    const run = await startRun(folder, createKeyStore())
    run.save(accounts('precious'))
    const stored = readFileSync(path)

    const other = await startRun(folder, withoutKeyStore)
    const empty = other.load()
    expect(empty).toEqual(create(CredentialsSchema))
    expect(readFileSync(path)).toEqual(stored)

    empty.otlpAuthHeader = 'new'
    other.save(empty)
    expect(other.load()).toEqual(create(CredentialsSchema, { otlpAuthHeader: 'new' }))
    const [aside] = readdirSync(folder).filter((file) => file.includes('unreadable'))
    expect(readFileSync(join(folder, `${aside}`))).toEqual(stored)
  })

  it('count as unreadable after any change to the file, and the key as damaged when it is too short', async () => {
    const folder = temporaryFolder()
    const [path, keyPath] = [join(folder, 'credentials.bin'), join(folder, 'credentials.key')]
    const run = await startRun(folder, withoutKeyStore)
    run.save(accounts('secret'))
    const bytes = readFileSync(path)
    for (const position of [0, 12, 28]) {
      const changed = Buffer.from(bytes)
      changed[position] = (changed[position] ?? 0) ^ 1
      writeFileSync(path, changed)
      expect(run.load()).toEqual(create(CredentialsSchema))
    }

    writeFileSync(keyPath, 'short')
    run.save(accounts('again'))
    expect(run.load()).toEqual(accounts('again'))
    expect(readdirSync(folder).filter((file) => file.includes('unreadable'))).toHaveLength(2)
  })

  it('are re-encrypted with a random key at the next save when they used the derived key', async () => {
    const folder = temporaryFolder()
    const path = join(folder, 'credentials.bin')
    const key = createHash('sha256').update(`${hostname()}${userInfo().username}ivra-credential-fallback-salt`).digest()
    const cipher = createCipheriv('aes-256-gcm', key, Buffer.alloc(12))
    const text = Buffer.from(toBinary(CredentialsSchema, accounts('old'))).toString('base64')
    const encrypted = Buffer.concat([cipher.update(text), cipher.final()])
    writeFileSync(path, Buffer.concat([Buffer.alloc(12), cipher.getAuthTag(), encrypted]))

    const run = await startRun(folder, withoutKeyStore)
    expect(run.load()).toEqual(accounts('old'))
    expect(existsSync(join(folder, 'credentials.key'))).toBe(false)
    run.save(run.load())
    expect(run.load()).toEqual(accounts('old'))
    writeFileSync(join(folder, 'credentials.key'), Buffer.alloc(32))
    expect(run.load()).toEqual(create(CredentialsSchema))
  })
})

it('makes a PKCE verifier and its challenge', () => {
  // The example of RFC 7636.
  const challenge = computeCodeChallenge('dBjftJeZ4CVP-mB92K27uhbUJU1p1r_wW1gFWFOEjXk')
  expect(challenge).toBe('E9Melhoa2OwvFrEMTJguCHaoeK1t8URWbuGJSstw-cM')
  expect(generateCodeVerifier()).toMatch(/^[\w-]{43}$/)
  expect(generateCodeVerifier()).not.toBe(generateCodeVerifier())
})
