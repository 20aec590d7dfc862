/*
 * Serves the terms and the privacy policy and records which version the user accepted. One SHA-256
 * digest, computed when the module loads, stands for both texts. Accepting stores the digest that
 * the caller sends, and the check compares the stored one with that of this build.
 */
import { createHash } from 'node:crypto'
import { create } from '@bufbuild/protobuf'
import {
  AcceptLegalAgreementResponseSchema,
  CheckLegalAgreementResponseSchema,
  GetLegalDocumentsResponseSchema,
  LegalService,
} from '@shared/schema/havrindel/v1/legal_pb'
import { registerService, type ServiceRegistry } from '../calls/service-registry'
import type { DatabaseConnection } from '../database/connection'
import { readAcceptedLegalHash, storeAcceptedLegalHash } from '../settings/legal-acceptance'
import { PRIVACY_POLICY_TEXT, TERMS_OF_SERVICE_TEXT } from './documents'

/** Changes with every character of the two documents, so that users are asked again. */
const CURRENT_LEGAL_HASH = createHash('sha256')
  .update(TERMS_OF_SERVICE_TEXT + PRIVACY_POLICY_TEXT)
  .digest('hex')

export function registerLegalService(
  registry: ServiceRegistry,
  { connection }: { connection: DatabaseConnection },
): void {
  registerService(registry, LegalService, {
    // The stored hash is read anew on each call, so an acceptance counts at once.
    async checkLegalAgreement() {
      return create(CheckLegalAgreementResponseSchema, {
        agreementCurrent: readAcceptedLegalHash(connection) === CURRENT_LEGAL_HASH,
        currentHash: CURRENT_LEGAL_HASH,
      })
    },

    // The hash is not compared with the current one here; an outdated one is stored and the check
    // then answers false.
    async acceptLegalAgreement({ hash }) {
      return create(AcceptLegalAgreementResponseSchema, { success: storeAcceptedLegalHash(connection, hash) })
    },

    // The pair of hash and texts lets a caller accept exactly what it was given. A stored hash of
    // earlier texts also sets acceptedBefore, which tells a returning user from a new one.
    async getLegalDocuments() {
      return create(GetLegalDocumentsResponseSchema, {
        termsOfService: TERMS_OF_SERVICE_TEXT,
        privacyPolicy: PRIVACY_POLICY_TEXT,
        currentHash: CURRENT_LEGAL_HASH,
        acceptedBefore: Boolean(readAcceptedLegalHash(connection)),
      })
    },
  })
}
