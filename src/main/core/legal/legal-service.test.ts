/*
 * Calls the legal service through a registry and a test database. The first test compares the
 * documents and their digest with the files on disk; the others follow an acceptance into the
 * settings table and back out through the check.
 */
import { createHash } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { create } from '@bufbuild/protobuf'
import {
  AcceptLegalAgreementRequestSchema,
  CheckLegalAgreementRequestSchema,
  GetLegalDocumentsRequestSchema,
  LegalService,
} from '@shared/schema/havrindel/v1/legal_pb'
import { expect, it } from 'vitest'
import { openTestDatabase } from '../../../../test/builders/database'
import { callsOf, ServiceRegistry } from '../calls/service-registry'
import { registerLegalService } from './legal-service'

/**
 * The connection is returned beside the calls, so that tests can prepare rows and look at what was
 * really stored.
 */
async function startService() {
  const connection = await openTestDatabase()
  const registry = new ServiceRegistry()
  registerLegalService(registry, { connection })
  const calls = callsOf(registry, LegalService)
  return {
    connection,
    documents: () => calls.getLegalDocuments(create(GetLegalDocumentsRequestSchema)),
    check: () => calls.checkLegalAgreement(create(CheckLegalAgreementRequestSchema)),
    accept: (hash: string) => calls.acceptLegalAgreement(create(AcceptLegalAgreementRequestSchema, { hash })),
  }
}

it('hands out the documents as they ship, with the digest of both', async () => {
  const { documents } = await startService()
  const [terms, privacy] = ['terms-of-service', 'privacy-policy'].map((name) =>
    readFileSync(`resources/legal/${name}.txt`, 'utf8'),
  )

  // The digest is computed here from the files, terms first; the other order would give a
  // different value.
  expect(await documents()).toMatchObject({
    termsOfService: terms,
    privacyPolicy: privacy,
    currentHash: createHash('sha256').update(`${terms}${privacy}`).digest('hex'),
  })
  // Without a Windows line break in the file, the comparison above could not notice that the build
  // had changed line breaks.
  expect(terms).toContain('\r\n')
})

it('counts an acceptance of these very documents only', async () => {
  const { check, accept, documents, connection } = await startService()
  const { agreementCurrent, currentHash } = await check()
  // Nothing is stored yet, so the documents are neither accepted now nor were they before.
  expect(agreementCurrent).toBe(false)
  expect((await documents()).acceptedBefore).toBe(false)

  expect((await accept(currentHash)).success).toBe(true)
  expect((await check()).agreementCurrent).toBe(true)

  // Any hash is stored as it was sent. One that differs from the current hash makes
  // agreementCurrent false again, while acceptedBefore stays true because it asks only whether a
  // hash is there.
  expect((await accept('an older one')).success).toBe(true)
  expect((await check()).agreementCurrent).toBe(false)
  expect((await documents()).acceptedBefore).toBe(true)
  // The later acceptance has replaced the first, and there is still a single row.
  expect(connection.queryAll('SELECT legal_agreement_hash FROM settings')).toEqual([
    { legal_agreement_hash: 'an older one' },
  ])
})

it('stores nothing when there are several rows of settings', async () => {
  const { accept, connection } = await startService()
  connection.exec("INSERT INTO settings (id) VALUES ('a'), ('b')")

  expect((await accept('hash')).success).toBe(false)
  // DISTINCT folds equal values into one, so a single null proves that neither row was written.
  expect(connection.queryAll('SELECT DISTINCT legal_agreement_hash AS hash FROM settings')).toEqual([{ hash: null }])
})
