import { inspect } from 'node:util'
import { guardFetch } from '@main/integrations/http/service-fetch'
import { expect } from 'vitest'
import { Reply, type StandIn, type StandInRequest, startStandIn } from './stand-in'

interface ServiceFailure {
  name: string
  answer(request: StandInRequest, otherHost: string): unknown
  /** The explanation that the error must contain. */
  message: RegExp
  /** Pass it to the client: it does not wait between retries, and gives up soon where no answer comes. */
  transport: { fetchFn?: typeof fetch; wait(): Promise<void> }
}

const transport = { wait: async () => {} }
const PAGE = '<!DOCTYPE html><html><head><title>Company sign-in</title></head><body><form></form></body></html>'

/** The body quotes the token, as some proxies do. */
function refusal(status: number, message: RegExp): ServiceFailure {
  const answer = ({ headers }: StandInRequest) => new Reply(status, { message: `Refused: ${headers.authorization}` })
  return { name: `status ${status}`, answer, message, transport }
}

/** The ways in which every outside service fails; rows for `it.each`, used with `expectFailure`. */
export const SERVICE_FAILURES: ServiceFailure[] = [
  refusal(401, /401.*(Sign in again|on the service's web page)/),
  refusal(403, /403.*Check its permissions/),
  refusal(404, /404.*Check the project's settings/),
  refusal(429, /Wait a few minutes/),
  refusal(500, /500.*Try again later/),
  {
    name: 'a web page',
    answer: () => new Reply(200, PAGE, { 'Content-Type': 'text/html' }),
    message: /a web page titled "Company sign-in".*Check the server address/,
    transport,
  },
  {
    name: 'a redirect to another host',
    answer: (request, otherHost) => new Reply(307, '', { Location: `${otherHost}${request.url}` }),
    message: /redirects to .*Check the server address/,
    transport,
  },
  {
    name: 'no answer',
    answer: () => new Promise(() => {}),
    message: /No answer within .*Check your network connection/,
    transport: { ...transport, fetchFn: guardFetch(fetch, 50) },
  },
]

/**
 * Lets the service fail, and expects each call to throw an error that a person can act on and that is safe to log,
 * without a request to another host.
 */
export async function expectFailure(
  service: Pick<StandIn, 'intercept'>,
  failure: ServiceFailure,
  token: string,
  calls: Record<string, () => Promise<unknown>>,
): Promise<void> {
  const otherHost = await startStandIn({ contracts: [] })
  const secrets = new Set([token])
  service.intercept((request) => {
    secrets.add(request.headers.authorization?.split(' ').at(-1) ?? token)
    return failure.answer(request, otherHost.url)
  })
  for (const [name, call] of Object.entries(calls)) {
    const error = await call().then(
      () => new Error('It succeeded'),
      (error) => error,
    )
    expect(error.message, name).toMatch(failure.message)
    for (const secret of secrets) expect(inspect(error, { depth: 10 }), name).not.toContain(secret)
  }
  expect(otherHost.requests).toEqual([])
  service.intercept()
}
