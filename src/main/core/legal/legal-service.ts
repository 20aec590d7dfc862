import { createHash, randomUUID } from 'node:crypto'
import { create } from '@bufbuild/protobuf'
import {
  AcceptLegalAgreementResponseSchema,
  CheckLegalAgreementResponseSchema,
  GetLegalDocumentsResponseSchema,
  LegalService,
} from '@shared/schema/havrindel/v1/legal_pb'
import { registerService, type ServiceRegistry } from '../calls/service-registry'
import type { DatabaseConnection } from '../database/connection'
import { PRIVACY_POLICY_TEXT, TERMS_OF_SERVICE_TEXT } from './documents'

/** Changes with every character of the two documents, so that users are asked again. */
export const CURRENT_LEGAL_HASH = createHash('sha256')
  .update(TERMS_OF_SERVICE_TEXT + PRIVACY_POLICY_TEXT)
  .digest('hex')

export function registerLegalService(
  registry: ServiceRegistry,
  { connection }: { connection: DatabaseConnection },
): void {
  registerService(registry, LegalService, {
    async checkLegalAgreement() {
      const row = connection.queryOne<{ legal_agreement_hash: string | null }>(
        'SELECT legal_agreement_hash FROM settings LIMIT 1',
      )
      return create(CheckLegalAgreementResponseSchema, {
        agreementCurrent: row?.legal_agreement_hash === CURRENT_LEGAL_HASH,
        currentHash: CURRENT_LEGAL_HASH,
      })
    },

    async acceptLegalAgreement({ hash }) {
      return create(AcceptLegalAgreementResponseSchema, { success: storeAcceptance(connection, hash) })
    },

    async getLegalDocuments() {
      return create(GetLegalDocumentsResponseSchema, {
        termsOfService: TERMS_OF_SERVICE_TEXT,
        privacyPolicy: PRIVACY_POLICY_TEXT,
        currentHash: CURRENT_LEGAL_HASH,
      })
    },
  })
}

/** Stores nothing, and answers false, when it is unclear which settings are in use. */
function storeAcceptance(connection: DatabaseConnection, hash: string): boolean {
  const rows = connection.queryOne<{ count: number }>('SELECT COUNT(*) AS count FROM settings')?.count ?? 0
  if (rows > 1) return false
  if (rows === 1) connection.run('UPDATE settings SET legal_agreement_hash = ?', hash)
  else connection.run('INSERT INTO settings (id, legal_agreement_hash) VALUES (?, ?)', randomUUID(), hash)
  return true
}
