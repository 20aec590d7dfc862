import type { IncomingHttpHeaders, RequestListener, ServerResponse } from 'node:http'
import { buffer } from 'node:stream/consumers'
import { expect, onTestFinished } from 'vitest'
import { loadOpenApi, type OpenApiName } from './contracts'
import { startServer } from './http-server'

export interface StandInRequest {
  method: string
  /** Without the query and the stand-in's `prefix`; still percent-encoded. */
  path: string
  /** Path and query as they came. */
  url: string
  query: URLSearchParams
  headers: IncomingHttpHeaders
  /** The decoded values of the route's `:name` and `*name` parts. */
  params: Record<string, string>
  bytes: Buffer
  /** The parsed body, when it is JSON. */
  // biome-ignore lint/suspicious/noExplicitAny: the contract checks its shape.
  json: any
}

/** An answer other than 200 with JSON. A string body is sent as it is. */
export class Reply {
  constructor(
    readonly status: number,
    readonly body?: unknown,
    readonly headers: Record<string, string> = {},
  ) {}
}

/** Returns the JSON of a 200 answer, or returns or throws a `Reply`. */
type Handler = (request: StandInRequest) => unknown

/** Keys look like "GET /repos/:owner/:repo/contents/*path". The first matching route answers. */
type Routes = Record<string, Handler>

interface StandInOptions {
  /** The OpenAPI documents that every request and answer must fit. */
  contracts: OpenApiName[]
  /** Removed from paths before routes and contracts see them, for example /^\/api\/v3/. */
  prefix?: RegExp
  /** Known gaps and errors of the contracts, matched against "<METHOD> <path>: <fault>". */
  tolerate?: RegExp[]
  /** For a contract that describes a list without its envelope, or by one entry: the part of an answer that it describes. */
  documentedPart?(body: unknown): unknown
  /** Refuses a request, for example for its token, by returning a reply. */
  authorize?(request: StandInRequest): Reply | undefined
}

export type StandIn = Awaited<ReturnType<typeof startStandIn>>

/**
 * A server in place of an outside service. When IVRA_CONTRACTS is set, every request and every answer of a route is
 * checked against the service's published contract, and a fault fails the test when it ends.
 */
export async function startStandIn({ contracts, prefix, tolerate = [], documentedPart, authorize }: StandInOptions) {
  const documents = contracts.flatMap((name) => loadOpenApi(name) ?? [])
  const routes: { pattern: RegExp; handle: Handler }[] = []
  const requests: StandInRequest[] = []
  const faults: string[] = []
  const mounted = new Map<string, RequestListener>()
  let interceptor: Handler | undefined
  onTestFinished(() => expect(faults, 'faults seen by the stand-in').toEqual([]))

  function report({ method, path }: StandInRequest, found: string[]): void {
    const described = found.map((fault) => `${method} ${path}: ${fault}`)
    faults.push(...described.filter((fault) => !tolerate.some((known) => known.test(fault))))
  }

  async function answer(request: StandInRequest): Promise<Reply> {
    const { method, path, query, json } = request
    const operation = documents.map((find) => find(method, path)).find(Boolean)
    if (documents.length > 0) report(request, operation?.checkRequest(query, json) ?? ['no such operation'])

    const forced = (await interceptor?.(request)) || authorize?.(request)
    if (forced) return toReply(forced)
    const reply = await route(request)
    const body = typeof reply.body === 'string' ? undefined : reply.body
    report(request, operation?.checkAnswer(reply.status, documentedPart ? documentedPart(body) : body) ?? [])
    return reply
  }

  async function route(request: StandInRequest): Promise<Reply> {
    for (const { pattern, handle } of routes) {
      const match = pattern.exec(`${request.method} ${request.path}`)
      if (!match) continue
      for (const [name, value] of Object.entries(match.groups ?? {})) request.params[name] = decodeURIComponent(value)
      try {
        return toReply(await handle(request))
      } catch (error) {
        if (error instanceof Reply) return error
        throw error
      }
    }
    throw new Error('the stand-in has no such route')
  }

  const url = await startServer(async (incoming, response) => {
    const { method = 'GET', url = '/', headers } = incoming
    for (const [start, listener] of mounted) if (url.startsWith(start)) return listener(incoming, response)
    const { pathname, searchParams: query } = new URL(url, 'http://localhost')
    const path = prefix ? pathname.replace(prefix, '') : pathname
    const request: StandInRequest = {
      method,
      path,
      url,
      query,
      headers,
      params: {},
      bytes: Buffer.of(),
      json: undefined,
    }
    try {
      request.bytes = await buffer(incoming)
      if (request.bytes.length > 0 && headers['content-type']?.includes('json'))
        request.json = JSON.parse(`${request.bytes}`)
      requests.push(request)
      send(response, await answer(request))
    } catch (error) {
      if (incoming.complete) report(request, [String(error)])
      send(response, new Reply(500, String(error)))
    }
  })

  return {
    url,
    requests,
    /** Adds faults that a route found by a check of its own. */
    report,
    /** Hands every request whose path begins so to a listener that is no part of the API, such as a git server. */
    mount(start: string, listener: RequestListener): void {
      mounted.set(start, listener)
    },
    /** Routes that are added later win over earlier ones. */
    addRoutes(added: Routes): void {
      routes.unshift(...Object.entries(added).map(([key, handle]) => ({ pattern: patternOf(key), handle })))
    },
    /**
     * Answers in place of the routes, unchecked, whenever `handle` returns something: for failures, or a promise that
     * never settles for no answer at all. Without an argument the routes answer again.
     */
    intercept(handle?: Handler): void {
      interceptor = handle
    },
  }
}

function patternOf(route: string): RegExp {
  const source = route
    .replace(/[.$]/g, '\\$&')
    .replace(/\*(\w+)/g, '(?<$1>.+)')
    .replace(/:(\w+)/g, '(?<$1>[^/]+)')
  return new RegExp(`^${source}$`)
}

function toReply(result: unknown): Reply {
  return result instanceof Reply ? result : new Reply(200, result)
}

function send(response: ServerResponse, { status, body, headers }: Reply): void {
  if (body === undefined || typeof body === 'string') response.writeHead(status, headers).end(body)
  else response.writeHead(status, { 'Content-Type': 'application/json', ...headers }).end(JSON.stringify(body))
}
