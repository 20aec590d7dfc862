import type { SessionUsageRow } from './session-usage-rows'

export interface PricedRow extends SessionUsageRow {
  costUsd: number
}

interface Metric {
  name: string
  description: string
  unit?: string
  /** A null value gives no point. */
  points(row: PricedRow): { value: number | null; tokenType?: string }[]
}

const METRICS: Metric[] = [
  {
    name: 'ivra.token.usage',
    description: 'Token consumption',
    points: (row) => [
      { tokenType: 'input', value: row.inputTokens },
      { tokenType: 'output', value: row.outputTokens },
      { tokenType: 'cache_write', value: row.cacheWriteTokens },
      { tokenType: 'cache_read', value: row.cacheReadTokens },
    ],
  },
  { name: 'ivra.cost.usage', description: 'Estimated cost in USD', points: (row) => [{ value: row.costUsd }] },
  { name: 'ivra.session.count', description: 'Sessions observed', points: () => [{ value: 1 }] },
  {
    name: 'ivra.session.duration',
    description: 'Session duration in seconds',
    unit: 's',
    points: (row) => [{ value: row.durationSeconds }],
  },
  { name: 'ivra.request.count', description: 'API requests made', points: (row) => [{ value: row.requestCount }] },
]

const AGGREGATION_TEMPORALITY_CUMULATIVE = 2

/**
 * An ExportMetricsServiceRequest in OTLP's JSON encoding. It is written without the OpenTelemetry SDK, which keeps
 * exporting points that are no longer observed and would count a renamed session twice.
 */
export function buildOtlpBody(rows: PricedRow[], username: string, startedAt: number): string {
  const nanoseconds = (milliseconds: number) => `${milliseconds}000000`
  const times = { startTimeUnixNano: nanoseconds(startedAt), timeUnixNano: nanoseconds(Date.now()) }
  const labelled = rows.map((row) => ({ row, labels: labelsOf(row, username) }))

  const metrics = METRICS.map(({ name, description, unit = '', points }) => {
    const dataPoints = labelled.flatMap(({ row, labels }) =>
      points(row)
        .filter(({ value }) => value !== null)
        .map(({ value, tokenType }) => ({
          attributes: tokenType ? [...labels, ...toAttributes({ token_type: tokenType })] : labels,
          ...times,
          asDouble: value,
        })),
    )
    const sum = { dataPoints, aggregationTemporality: AGGREGATION_TEMPORALITY_CUMULATIVE, isMonotonic: true }
    return { name, description, unit, sum }
  }).filter(({ sum }) => sum.dataPoints.length > 0)

  const resource = { attributes: toAttributes({ 'service.name': 'ivra' }) }
  return JSON.stringify({ resourceMetrics: [{ resource, scopeMetrics: [{ scope: { name: 'ivra' }, metrics }] }] })
}

function labelsOf(row: SessionUsageRow, username: string) {
  return toAttributes({
    'ivra.user': username,
    'ivra.repository': row.repositoryName,
    'ivra.session.id': row.sessionId,
    'ivra.issue.key': row.issueKey,
    'ivra.issue.title': row.issueTitle,
    'ivra.epic.key': row.epicKey,
    'ivra.epic.title': row.epicTitle,
    'ivra.agent.role': row.command,
    'ivra.model': row.model,
  })
}

function toAttributes(values: Record<string, string | null>) {
  return Object.entries(values).map(([key, value]) => ({ key, value: { stringValue: value ?? '' } }))
}
