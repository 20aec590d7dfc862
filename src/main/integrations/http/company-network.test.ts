import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { createServer as createProxy } from 'node:http'
import { createServer } from 'node:https'
import { type AddressInfo, connect, createServer as createSocksProxy, type Server } from 'node:net'
import { create } from '@bufbuild/protobuf'
import { createOutsideFetch } from '@main/core/network/outside-fetch'
import { ProviderCredentialSchema } from '@shared/schema/havrindel/v1/credential_pb'
import { expect, it, onTestFinished } from 'vitest'
import { addPullRequest, remoteHosts } from '../../../../test/builders/remote-hosts'
import { testProviderConnection } from '../credentials/connection-tests'
import { ApiClient } from './api-client'
import { guardFetch } from './service-fetch'

const HOST = 'gitlab.company.test'

/** A GitLab that only the proxy can reach. Its certificate comes from no public authority. */
async function startCompanyNetwork(upstream?: string) {
  const options = '-x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -keyout -'.split(' ')
  const subject = ['-subj', `/CN=${HOST}`, '-addext', `subjectAltName=DNS:${HOST}`]
  const pem = execFileSync('openssl', ['req', ...options, ...subject], { stdio: 'pipe', encoding: 'utf8' })
  const bodies: string[] = []
  const gitlab = createServer({ key: pem, cert: pem }, async (request, response) => {
    let body = ''
    for await (const piece of request) body += piece
    bodies.push(body)
    if (!upstream) return response.end(JSON.stringify({ username: 'ada', name: 'Ada' }))
    const { method, url, headers } = request
    const sent = { authorization: `${headers.authorization}`, 'content-type': 'application/json' }
    const answer = await fetch(upstream + url, { method, headers: sent, body: body || undefined })
    response.writeHead(answer.status, { 'content-type': 'application/json' }).end(await answer.text())
  })
  const gitlabPort = await listen(gitlab)

  const tunnels: string[] = []
  const proxy = createProxy().on('connect', ({ url = '', headers }, socket) => {
    tunnels.push(`${url} ${headers['proxy-authorization']}`)
    const server = connect(gitlabPort, '127.0.0.1', () => socket.write('HTTP/1.1 200 Connected\r\n\r\n'))
    server.on('error', () => socket.destroy()).pipe(socket)
    socket.on('error', () => server.destroy()).pipe(server)
  })
  const socksProxy = createSocksProxy(async (socket) => {
    await once(socket, 'data')
    socket.write(Buffer.from([5, 0])) // No login.
    const [request] = await once(socket, 'data')
    tunnels.push(`${request.subarray(5, -2)}:${request.readUInt16BE(request.length - 2)}`)
    const server = connect(gitlabPort, '127.0.0.1', () => socket.write(Buffer.from([5, 0, 0, 1, 0, 0, 0, 0, 0, 0])))
    server.on('error', () => socket.destroy()).pipe(socket)
    socket.on('error', () => server.destroy()).pipe(server)
  })
  return {
    proxy: `ada:secret@127.0.0.1:${await listen(proxy)}`,
    socksProxy: `127.0.0.1:${await listen(socksProxy)}`,
    ...{ tunnels, bodies, certificate: pem },
  }
}

async function listen(server: Server & { closeAllConnections?(): void }): Promise<number> {
  await once(server.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => {
    server.closeAllConnections?.()
    server.close()
  })
  return (server.address() as AddressInfo).port
}

it("connects an account and sends requests through the proxy, with the system's certificates", async () => {
  const { proxy, tunnels, bodies, certificate } = await startCompanyNetwork()
  const env = { HTTPS_PROXY: proxy }
  const getCACertificates = (from: string) => (from === 'system' ? [certificate] : [])
  const fetchFn = guardFetch(createOutsideFetch({ env, getCACertificates }), 10_000)
  const credential = create(ProviderCredentialSchema, { token: 'gitlab-secret', baseUrl: `https://${HOST}` })

  expect(await testProviderConnection('gitlab', credential, fetchFn)).toMatchObject({ success: true, username: 'ada' })
  expect(new Set(tunnels)).toEqual(new Set([`${HOST}:443 Basic ${btoa('ada:secret')}`]))

  const api = new ApiClient({ name: 'GitLab API', root: `https://${HOST}`, fetchFn })
  const form = new FormData()
  form.append('file', new Blob(['<svg/>']), 'flow.svg')
  await api.json('/uploads', { method: 'POST', body: form })
  expect(bodies.at(-1)).toContain('filename="flow.svg"')
})

it('resolves names at a SOCKS proxy, and connects directly when it cannot use the kind of proxy', async () => {
  const { socksProxy, tunnels, certificate } = await startCompanyNetwork()
  const getCACertificates = () => [certificate]
  const viaSocks = createOutsideFetch({ env: { ALL_PROXY: `socks5h://${socksProxy}` }, getCACertificates })
  expect(await (await viaSocks(`https://${HOST}`)).json()).toMatchObject({ username: 'ada' })
  expect(new Set(tunnels)).toEqual(new Set([`${HOST}:443`]))

  const port = await listen(createProxy((_request, response) => response.end('Direct')))
  const direct = createOutsideFetch({ env: { ALL_PROXY: `socks4://${socksProxy}` } })
  expect(await (await direct(`http://127.0.0.1:${port}`)).text()).toBe('Direct')
})

it('reaches a server in a network of NO_PROXY without the proxy', async () => {
  const { url } = await remoteHosts.gitlab()
  const baseUrl = url.replace('127.0.0.1', '0.0.0.0') // Another address of this machine.
  const env = { HTTP_PROXY: '127.0.0.1:1', NO_PROXY: 'localhost, 0.0.0.0/8,.company.test' }
  expect((await createOutsideFetch({ env })(`${baseUrl}/api/v4/user`)).status).toBe(401)
})

it('merges a pull request through the proxy', async () => {
  const { hosted, url, open } = await remoteHosts.gitlab()
  const { number } = addPullRequest(hosted, { head: 'task' })
  const { proxy, tunnels, certificate } = await startCompanyNetwork(url)
  const fetchFn = createOutsideFetch({ env: { HTTPS_PROXY: proxy }, getCACertificates: () => [certificate] })

  const gitlab = open(undefined, { credential: { baseUrl: `https://${HOST}` }, transport: { fetchFn } })
  expect(await gitlab.mergePr(number, 'merge')).toMatchObject({ merged: true })
  expect(hosted.hasFile('main', 'new.txt')).toBe(true)
  expect(tunnels.length).toBeGreaterThan(0)
})

it('names the setting that helps where Node cannot read the certificates of the system', async () => {
  const { proxy } = await startCompanyNetwork()
  const fetchFn = guardFetch(createOutsideFetch({ env: { https_proxy: proxy } }), 10_000)
  const api = new ApiClient({ name: 'GitLab API', root: `https://${HOST}`, fetchFn })
  await expect(api.json('/')).rejects.toThrow('NODE_EXTRA_CA_CERTS')
})
