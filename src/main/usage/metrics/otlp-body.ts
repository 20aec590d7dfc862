import { setImmediate } from 'node:timers/promises'
import type { SessionUsageRow } from './session-usage-rows'

export interface PricedRow extends SessionUsageRow {
  costUsd: number
}

/** One JSON text in several pieces. */
type Pieces = Buffer[]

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
/** The body of a busy week has many megabytes, and is written in steps that let other work run. */
const ROWS_PER_STEP = 25

/**
 * An ExportMetricsServiceRequest in OTLP's JSON encoding. It is written without the OpenTelemetry SDK, which keeps
 * exporting points that are no longer observed and would count a renamed session twice.
 */
export async function buildOtlpBody(rows: PricedRow[], username: string, startedAt: number): Promise<Pieces> {
  const nanoseconds = (milliseconds: number) => `${milliseconds}000000`
  const times = { startTimeUnixNano: nanoseconds(startedAt), timeUnixNano: nanoseconds(Date.now()) }
  const pointsOf = (metric: Metric, row: PricedRow) =>
    metric
      .points(row)
      .filter(({ value }) => value !== null)
      .map(({ value, tokenType }) => ({
        attributes: toAttributes({ ...labelsOf(row, username), ...(tokenType && { token_type: tokenType }) }),
        ...times,
        asDouble: value,
      }))

  const metrics: Pieces[] = []
  for (const metric of METRICS) {
    const batches: Pieces[] = []
    for (let start = 0; start < rows.length; start += ROWS_PER_STEP) {
      await setImmediate()
      const points = rows.slice(start, start + ROWS_PER_STEP).flatMap((row) => pointsOf(metric, row))
      if (points.length > 0) batches.push([Buffer.from(JSON.stringify(points).slice(1, -1))])
    }
    const { name, description, unit = '' } = metric
    const sum = { aggregationTemporality: AGGREGATION_TEMPORALITY_CUMULATIVE, isMonotonic: true, dataPoints: [] }
    if (batches.length > 0) metrics.push(fillLastList({ name, description, unit, sum }, batches))
  }
  const resource = { attributes: toAttributes({ 'service.name': 'ivra' }) }
  const scopeMetrics = [{ scope: { name: 'ivra' }, metrics: [] }]
  return fillLastList({ resourceMetrics: [{ resource, scopeMetrics }] }, metrics)
}

/** The JSON of `value`, whose last empty list is filled with items that are JSON already. */
function fillLastList(value: object, items: Pieces[]): Pieces {
  const json = JSON.stringify(value)
  const inside = json.lastIndexOf('[]') + 1
  const list = items.flatMap((item) => [Buffer.from(','), ...item]).slice(1)
  return [Buffer.from(json.slice(0, inside)), ...list, Buffer.from(json.slice(inside))]
}

function labelsOf(row: SessionUsageRow, username: string) {
  return {
    'ivra.user': username,
    'ivra.repository': row.repositoryName,
    'ivra.session.id': row.sessionId,
    'ivra.issue.key': row.issueKey,
    'ivra.issue.title': row.issueTitle,
    'ivra.epic.key': row.epicKey,
    'ivra.epic.title': row.epicTitle,
    'ivra.agent.role': row.command,
    'ivra.model': row.model,
  }
}

function toAttributes(values: Record<string, string | null>) {
  return Object.entries(values).map(([key, value]) => ({ key, value: { stringValue: value ?? '' } }))
}
