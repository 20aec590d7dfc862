/*
 * Builds an Excel workbook from pairs of issue group and session, taking headers, widths and
 * values from one list of columns, and hands its bytes to the window bridge to be saved. The date
 * range serves only to name the file.
 */
import type { DateRange } from './date-range'
import type { IssueUsageGroup, SessionUsageGroup } from './usage-groups'

interface UsageExportRow {
  group: IssueUsageGroup
  session: SessionUsageGroup
}

/**
 * Rounded figures are turned back into numbers, so that Excel can calculate with them. Costs
 * change from cents to whole units: 1234.567 cents become 12.3457.
 */
const USAGE_EXPORT_COLUMNS: [header: string, width: number, value: (row: UsageExportRow) => string | number][] = [
  ['Issue Key', 14, ({ group }) => group.issueKey],
  ['Issue Title', 48, ({ group }) => group.title],
  ['Category', 16, ({ session }) => session.category],
  ['Est. Cost', 12, ({ session }) => Number((session.costCents / 100).toFixed(4))],
  ['Input Tokens', 14, ({ session }) => session.inputTokens],
  ['Output Tokens', 14, ({ session }) => session.outputTokens],
  ['Cache Write Tokens', 18, ({ session }) => session.cacheWriteTokens],
  ['Cache Read Tokens', 18, ({ session }) => session.cacheReadTokens],
  ['Duration (min)', 14, ({ session }) => Number((session.durationMs / 60_000).toFixed(2))],
  ['Last Activity', 22, ({ session }) => session.endedAt],
  ['Models', 36, ({ session }) => session.models.join(', ')],
  ['Session ID', 38, ({ session }) => session.parentSessionId],
]

/** Excel calls a workbook with a longer text damaged. */
const LONGEST_TEXT = 32_767

/** Saves a workbook with one row per session in the downloads folder, and returns its path. */
export async function exportUsageWorkbook(rows: UsageExportRow[], { dateMin, dateMax }: DateRange): Promise<string> {
  // The library is loaded at the first export, not with the view.
  const { default: writeExcelFile } = await import('write-excel-file/browser')
  const columns = USAGE_EXPORT_COLUMNS.map(([header, width, value]) => ({
    header: { value: header, fontWeight: 'bold' as const },
    width,
    // Only texts are cut to the limit; numbers pass unchanged.
    cell(row: UsageExportRow) {
      const content = value(row)
      return { value: typeof content === 'string' ? content.slice(0, LONGEST_TEXT) : content }
    },
  }))
  const workbook = await writeExcelFile(rows, { sheet: 'Usage', columns }).toBlob()
  // The bridge is given plain bytes, so the blob is unpacked first.
  const content = new Uint8Array(await workbook.arrayBuffer())
  return WindowBridge.saveDownload(`ivra-usage-${dateMin}-to-${dateMax}.xlsx`, content)
}
