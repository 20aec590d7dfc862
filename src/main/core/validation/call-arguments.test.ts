/*
 * Runs the argument checks against a table of cases, each with a label, a call and, where the call
 * must be refused, the exact message. The path cases need real folders and a real link, because
 * the check resolves paths on disk. These are made in a temporary folder while the module loads,
 * before the table is built, and removed after the last test.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, it } from 'vitest'
import {
  assertAllowedCommand,
  assertHttpsUrl,
  assertMaxBytes,
  assertWithinRoot,
  IpcValidationError,
} from './call-arguments'

const folder = mkdtempSync(join(tmpdir(), 'call-arguments-'))
afterAll(() => rmSync(folder, { recursive: true }))

const root = join(folder, 'trees')
const inside = join(root, 'worker')
/**
 * Its name begins with the root's name, so a comparison without a trailing separator would wrongly
 * accept it.
 */
const sibling = join(folder, 'trees-of-others')
const wayOut = join(root, 'way-out')
/**
 * Never created, so that resolving it fails.
 */
const missing = join(folder, 'missing')
for (const path of [root, inside, sibling]) mkdirSync(path)
// By its name the link lies in the root, but its real path is the sibling folder.
symlinkSync(sibling, wayOut)

it.each<[name: string, check: () => void, refusal?: string]>([
  ['git remote', () => assertAllowedCommand('git', ['remote', '-v'])],
  ['git status', () => assertAllowedCommand('git', ['status']), 'Git subcommand not allowed: status'],
  ['git alone', () => assertAllowedCommand('git', []), 'Git subcommand not allowed: (none)'],
  ['git -c', () => assertAllowedCommand('git', ['-c', 'x=y', 'fetch']), 'Git subcommand not allowed: -c'],
  ['another program', () => assertAllowedCommand('sh', ['fetch']), 'Program not allowed: sh'],

  ['the root itself', () => assertWithinRoot(root, root)],
  ['a folder in the root', () => assertWithinRoot(inside, root)],
  ['any folder in /', () => assertWithinRoot(inside, '/')],
  ['a sibling', () => assertWithinRoot(sibling, root), `Path ${sibling} is outside allowed root ${root}`],
  ['a link that leads out', () => assertWithinRoot(wayOut, root), `Path ${wayOut} is outside allowed root ${root}`],
  [
    'a missing path in a missing root',
    () => assertWithinRoot(missing, missing),
    `Path does not exist or is not accessible: ${missing}`,
  ],
  ['a missing root', () => assertWithinRoot(inside, missing), `Root path does not exist: ${missing}`],

  ['an https address', () => assertHttpsUrl('https://example.com/a.git')],
  ['an http address', () => assertHttpsUrl('http://example.com'), 'URL protocol must be https, got: http:'],
  ['no address', () => assertHttpsUrl('example'), 'Invalid URL: example'],

  ['the largest payload', () => assertMaxBytes(new Uint8Array(8), 8)],
  ['a payload too large', () => assertMaxBytes(new Uint8Array(9), 8), 'Payload size 9 exceeds maximum 8 bytes'],
])('%s', (_name, check, refusal) => {
  // A row without a third element must pass. Otherwise the error's whole message has to agree, not
  // just a part of it.
  if (refusal === undefined) expect(check).not.toThrow()
  else expect(check).toThrow(new IpcValidationError(refusal))
})
