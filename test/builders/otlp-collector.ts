import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { createFileRegistry, fromBinary, fromJsonString } from '@bufbuild/protobuf'
import { FileDescriptorSetSchema } from '@bufbuild/protobuf/wkt'
import { expect, onTestFinished } from 'vitest'
import { startServer } from './http-server'

export interface MetricPoint {
  name: string
  value: number
  attributes: Record<string, string>
}

interface ExportRequest {
  resourceMetrics: { scopeMetrics: { metrics: { name: string; sum: { dataPoints: DataPoint[] } }[] }[] }[]
}

interface DataPoint {
  asDouble: number
  attributes: { key: string; value: { stringValue: string } }[]
}

/** Receives OTLP/HTTP metrics. With `IVRA_CONTRACTS`, every body must parse by the protocol's own definition. */
export async function startCollector() {
  const exports: { path?: string; authorization?: string; points: MetricPoint[] }[] = []
  const bodies: string[] = []
  const url = await startServer(async (request, response) => {
    const body = await text(request)
    bodies.push(body)
    exports.push({
      path: request.url,
      authorization: request.headers.authorization,
      points: pointsOf(JSON.parse(body)),
    })
    response.writeHead(request.headers['content-type'] === 'application/json' ? 200 : 415).end('{}')
  })
  onTestFinished(() => checkContract(bodies))
  return { url, exports }
}

function pointsOf({ resourceMetrics }: ExportRequest): MetricPoint[] {
  const metrics = resourceMetrics.flatMap(({ scopeMetrics }) => scopeMetrics.flatMap((scope) => scope.metrics))
  return metrics.flatMap(({ name, sum }) =>
    sum.dataPoints.map(({ asDouble, attributes }) => ({
      name,
      value: asDouble,
      attributes: Object.fromEntries(attributes.map(({ key, value }) => [key, value.stringValue])),
    })),
  )
}

function checkContract(bodies: string[]): void {
  if (!process.env.IVRA_CONTRACTS) return
  const descriptors = readFileSync(join(process.env.IVRA_CONTRACTS, 'otlp-metrics.binpb'))
  const registry = createFileRegistry(fromBinary(FileDescriptorSetSchema, descriptors))
  const schema = registry.getMessage('opentelemetry.proto.collector.metrics.v1.ExportMetricsServiceRequest')
  if (!schema) throw new Error('The contract has no ExportMetricsServiceRequest')
  for (const body of bodies) expect(() => fromJsonString(schema, body)).not.toThrow()
}
