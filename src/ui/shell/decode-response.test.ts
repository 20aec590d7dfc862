/*
 * Checks the quick path for long responses against the message that was encoded.
 */
import { create, toBinary } from '@bufbuild/protobuf'
import { QueryUsageSummaryResponseSchema } from '@shared/schema/havrindel/v1/claude_cost_pb'
import { expect, it } from 'vitest'
import { decodeResponse } from './decode-response'

it('decodes a long list of rows, and the fields around it', () => {
  const titles = ['', 'Größe – 日本語 🎉', 'Plain', 'x'.repeat(300)]
  // The rows include a negative count, a zero and integers beyond 2^53, which a plain number
  // couldn't hold exactly.
  const rows = Array.from({ length: 600 }, (_, n) => ({
    groupKey: `ivra/${n}`,
    title: titles[n % titles.length],
    requestCount: n - 1,
    cacheReadTokens: BigInt(n) ** 6n,
    costUsd: n / 7,
  }))
  const response = create(QueryUsageSummaryResponseSchema, { rows: [{}, ...rows], totalMergedPrs: 3, error: 'é' })
  const bytes = toBinary(QueryUsageSummaryResponseSchema, response)

  // Below 32 KiB the decoder just calls `fromBinary`, and the quick path would go untested.
  expect(bytes.length).toBeGreaterThan(64 * 1024)
  expect(decodeResponse(QueryUsageSummaryResponseSchema, bytes)).toStrictEqual(response)
})
