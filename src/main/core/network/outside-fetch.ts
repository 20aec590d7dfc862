import { BlockList, isIP } from 'node:net'
import * as tls from 'node:tls'
import type { Dispatcher } from 'undici'

/** Node knows only the public authorities until it is told otherwise. */
const UNKNOWN_AUTHORITY = [
  'UNABLE_TO_GET_ISSUER_CERT',
  'UNABLE_TO_GET_ISSUER_CERT_LOCALLY',
  'UNABLE_TO_VERIFY_LEAF_SIGNATURE',
  'SELF_SIGNED_CERT_IN_CHAIN',
  'DEPTH_ZERO_SELF_SIGNED_CERT',
]

/** Node 22.15 and later can read the certificates that the operating system trusts. */
type SystemCertificates = (from: 'default' | 'system') => string[]
const getCACertificates = (tls as { getCACertificates?: SystemCertificates }).getCACertificates

/** `fetch` for servers on other machines, through the proxy that the environment names, as git does. */
export const outsideFetch = createOutsideFetch({ env: process.env, getCACertificates })

interface OutsideFetchNeeds {
  /** `HTTPS_PROXY`, `HTTP_PROXY`, `ALL_PROXY` and `NO_PROXY`, in either case. */
  env: NodeJS.ProcessEnv
  getCACertificates?: SystemCertificates
}

export function createOutsideFetch({ env, getCACertificates }: OutsideFetchNeeds): typeof fetch {
  const routes = new Map<string, Promise<Dispatcher>>()
  let trustsSystem = false

  async function send(address: Parameters<typeof fetch>[0], init: RequestInit): Promise<Response> {
    const undici = await import('undici')
    const { protocol, hostname } = new URL(String(address))
    const isDirect = isInNetworkOf(env.no_proxy || env.NO_PROXY || '', hostname)
    const key = isDirect ? 'direct' : protocol
    const route =
      routes.get(key) ?? openRoute(protocol, isDirect ? {} : env, trustsSystem ? getCACertificates : undefined)
    routes.set(key, route)
    const request = { ...init, dispatcher: await route } as unknown as import('undici').RequestInit
    return (await undici.fetch(String(address), request)) as unknown as Response
  }

  return async (address, init = {}) => {
    const request = init.body instanceof FormData ? await encodeForm(init) : init
    try {
      return await send(address, request)
    } catch (error) {
      if (!isUnknownAuthority(error)) throw error
      // Reading the system's certificates can take a second, so only those who need them wait for it.
      if (getCACertificates && !trustsSystem) {
        trustsSystem = true
        routes.clear()
      }
      // Nothing was sent yet, but a stream cannot be read twice.
      if (!trustsSystem || request.body instanceof ReadableStream) throw explainUnknownAuthority(error)
      return await send(address, request).catch((again) => {
        throw isUnknownAuthority(again) ? explainUnknownAuthority(again) : again
      })
    }
  }
}

async function openRoute(
  protocol: string,
  env: NodeJS.ProcessEnv,
  readCertificates?: SystemCertificates,
): Promise<Dispatcher> {
  const { EnvHttpProxyAgent } = await import('undici')
  // One context for all connections: reading hundreds of certificates takes longer than a connection.
  const ca = readCertificates && [...new Set([...readCertificates('default'), ...readCertificates('system')])]
  const trust = ca && { secureContext: tls.createSecureContext({ ca }) }
  const proxy = proxyFor(protocol, env)
  const exceptions = (env.no_proxy || env.NO_PROXY || '').trim()
  return new EnvHttpProxyAgent({
    // Both, since undici would send https requests through the proxy for http when theirs is missing.
    ...{ httpProxy: proxy, httpsProxy: proxy, proxyTunnel: false },
    noProxy: exceptions === '*' ? '*' : `localhost,127.0.0.1,[::1],${exceptions}`,
    ...(trust && { connect: trust }),
    // undici would also speak TLS with a SOCKS proxy.
    ...(trust && /^https:/i.test(proxy) && { proxyTls: trust }),
  })
}

/** Whether `NO_PROXY` has a network such as 10.0.0.0/8 with this host. undici compares only names, unlike curl and git. */
function isInNetworkOf(exceptions: string, hostname: string): boolean {
  const host = hostname.replace(/[[\]]/g, '')
  if (!isIP(host)) return false
  const networks = new BlockList()
  for (const [, address = '', length] of exceptions.matchAll(/([^\s,]+)\/(\d+)/g)) {
    try {
      networks.addSubnet(address, Number(length), familyOf(address))
    } catch {
      // It is no network.
    }
  }
  return networks.check(host, familyOf(host))
}

const familyOf = (address: string) => (isIP(address) === 6 ? 'ipv6' : 'ipv4')

/** Empty when there is none that undici can use. Curl, and so git, takes an address without a scheme for an HTTP proxy. */
function proxyFor(protocol: string, env: NodeJS.ProcessEnv): string {
  const name = `${protocol.slice(0, -1)}_proxy`
  const address = env[name] || env[name.toUpperCase()] || env.all_proxy || env.ALL_PROXY || ''
  const proxy = !address || address.includes('://') ? address : `http://${address}`
  // With "socks5h" the proxy resolves the names, as it always does with undici.
  const known = proxy.replace(/^socks5h:/i, 'socks5:')
  return /^(https?|socks5?):/i.test(known) ? known : ''
}

/** undici does not recognise the `FormData` that comes with Node. */
async function encodeForm(init: RequestInit): Promise<RequestInit> {
  const form = new Response(init.body)
  const headers = new Headers(init.headers)
  headers.set('content-type', form.headers.get('content-type') ?? '')
  return { ...init, headers, body: await form.arrayBuffer() }
}

function isUnknownAuthority(error: unknown): boolean {
  if (!(error instanceof Error)) return false
  return UNKNOWN_AUTHORITY.includes((error as NodeJS.ErrnoException).code ?? '') || isUnknownAuthority(error.cause)
}

function explainUnknownAuthority(cause: unknown): Error {
  return new Error(
    'The certificate of the server or proxy comes from an authority that is not known here. If it is that of your ' +
      "company, set NODE_EXTRA_CA_CERTS to the file with the authority's certificate and start Ivra again",
    { cause },
  )
}
