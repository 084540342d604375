import { execFileSync, spawn } from 'node:child_process'
import { mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { Message, Role } from '@a2a-js/sdk'
import {
  ClientFactory,
  ClientFactoryOptions,
  DefaultAgentCardResolver,
  JsonRpcTransportFactory,
} from '@a2a-js/sdk/client'
import { A2AService } from '@a2a-js/sdk/server/grpc'
import { credentials, Metadata, makeGenericClientConstructor } from '@grpc/grpc-js'
import { exportJWK, generateKeyPair } from 'jose'
import { expect, onTestFinished, test } from 'vitest'
import { freePort } from '../../../../e2e/servers/free-port'
import { verifyAgentCardSignature } from '../verify-agent-card'
import { a2aServerFiles } from './download-a2a-server'
import { tar } from './tar'

const token = 'a secret that has more than 32 characters'

/** Unpacks the archive as a user would; only the packages are ours. */
async function unpack(): Promise<string> {
  const folder = mkdtempSync(join(tmpdir(), 'korrindal-a2a-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  const archive = Buffer.from(await new Blob(tar(a2aServerFiles('Büro'))).arrayBuffer())
  expect(archive.length % 512).toBe(0)
  writeFileSync(join(folder, 'a.tar'), archive)
  execFileSync('tar', ['-xf', 'a.tar'], { cwd: folder })
  symlinkSync(resolve('node_modules'), join(folder, 'node_modules'))
  return folder
}

function start(folder: string, env: Record<string, string>) {
  const server = spawn(process.execPath, ['server.mjs'], {
    cwd: folder,
    env: { PATH: process.env.PATH, ...env },
  })
  onTestFinished(() => void server.kill('SIGKILL'))
  let said = ''
  for (const stream of [server.stdout, server.stderr]) stream.on('data', (data) => (said += data))
  const ended = new Promise<number | null>((done) => server.once('exit', done))
  return { said: () => said, ended, end: () => server.kill() }
}

test('the archive lists five plain files', async () => {
  const folder = await unpack()
  const list = execFileSync('tar', ['--utc', '-tvf', 'a.tar'], { cwd: folder, encoding: 'utf8' })
  expect(
    list
      .trim()
      .split('\n')
      .map((line) => line.replace(/\s+\d+ /, ' ')),
  ).toEqual(
    ['server.mjs', 'canonicalize.mjs', 'package.json', 'agent-card.json', 'README.md'].map(
      (name) => `-rw-r--r-- 0/0 1970-01-01 00:00 ${name}`,
    ),
  )
})

test.each([
  [{ A2A_TOKEN: 'short text' }, 'Set A2A_TOKEN to a random secret of at least 32 characters.'],
  [{ HANDLER_URL: 'http://me:secret@127.0.0.1/' }, 'Invalid HANDLER_URL.'],
  [{ PUBLIC_URL: 'https://a.test/path' }, 'PUBLIC_URL must be an HTTP(S) origin.'],
  [{ PORT: '70000' }, 'Invalid listen port.'],
  [{ HOST: '0.0.0.0' }, 'Non-loopback gRPC requires TLS_CERT_FILE and TLS_KEY_FILE.'],
])('a server with %j says what it lacks', async (change, message) => {
  const complete = { A2A_TOKEN: token, HANDLER_URL: 'http://127.0.0.1:9/' }
  const server = start(await unpack(), { ...complete, ...change } as Record<string, string>)
  expect(await server.ended).toBe(1)
  expect(server.said()).toBe(`${message}\n`)
})

test('a message reaches the handler, and the card is signed', async () => {
  const asked: { authorization?: string; body: string }[] = []
  const handler = createServer(async (request, response) => {
    let body = ''
    for await (const piece of request) body += piece
    asked.push({ authorization: request.headers.authorization, body })
    response.end(JSON.stringify({ parts: [{ text: `Read: ${JSON.parse(body).message.parts[0].text}` }] }))
  })
  onTestFinished(() => void handler.close())
  const folder = await unpack()
  const { privateKey } = await generateKeyPair('ES256', { extractable: true })
  writeFileSync(
    join(folder, 'key.json'),
    JSON.stringify({ ...(await exportJWK(privateKey)), kid: 'ours', alg: 'ES256', key_ops: ['sign'] }),
  )
  await new Promise<void>((done) => handler.listen(0, '127.0.0.1', done))
  const port = await freePort()
  const grpcPort = await freePort()
  const origin = `http://127.0.0.1:${port}`
  const server = start(folder, {
    A2A_TOKEN: token,
    HANDLER_URL: `http://127.0.0.1:${(handler.address() as AddressInfo).port}/`,
    HANDLER_TOKEN: 'for the handler',
    PUBLIC_URL: origin,
    PORT: String(port),
    GRPC_PORT: String(grpcPort),
    SIGNING_JWK_FILE: 'key.json',
    CORS_ORIGINS: 'https://good.test',
  })
  await expect.poll(server.said).toContain('listeners ready.')

  const read = async (path: string) => (await fetch(origin + path)).json()
  const card = await read('/.well-known/agent-card.json')
  const keys = await read('/.well-known/jwks.json')
  expect(keys.keys[0]).not.toHaveProperty('d')
  expect(await verifyAgentCardSignature(card, JSON.stringify(keys))).toMatchObject({ kid: 'ours' })

  // The protocol's own client, which only adds the token.
  const fetchWithToken: typeof fetch = (input, init) => {
    const headers = new Headers(init?.headers)
    headers.set('Authorization', `Bearer ${token}`)
    return fetch(input, { ...init, headers })
  }
  const factory = new ClientFactory(
    ClientFactoryOptions.createFrom(ClientFactoryOptions.default, {
      transports: [new JsonRpcTransportFactory({ fetchImpl: fetchWithToken })],
      cardResolver: new DefaultAgentCardResolver({ fetchImpl: fetchWithToken }),
    }),
  )
  const hello = Message.fromJSON({ messageId: '1', role: Role.ROLE_USER, parts: [{ text: 'Grüße' }] })
  const client = await factory.createFromUrl(origin)
  const answer = await client.sendMessage({
    tenant: '',
    message: hello,
    configuration: undefined,
    metadata: undefined,
  })
  expect(JSON.stringify(answer)).toContain('Read: Grüße')
  expect(asked).toMatchObject([{ authorization: 'Bearer for the handler' }])

  const Client = makeGenericClientConstructor(A2AService, 'agent')
  const grpc = new Client(`127.0.0.1:${grpcPort}`, credentials.createInsecure())
  onTestFinished(() => grpc.close())
  const sayOverGrpc = (authorization: string) =>
    new Promise((resolve, reject) => {
      const metadata = new Metadata()
      metadata.set('authorization', authorization)
      metadata.set('a2a-version', '1.0')
      const done = (error: Error | null, reply: unknown) => (error ? reject(error) : resolve(reply))
      grpc.sendMessage!({ message: hello, tenant: '' }, metadata, done)
    })
  expect(JSON.stringify(await sayOverGrpc(`Bearer ${token}`))).toContain('Read: Grüße')
  await expect(sayOverGrpc('Bearer another')).rejects.toThrow('Unauthorized')
  expect(asked).toHaveLength(2)

  const status = async (path: string, init: RequestInit) => (await fetch(origin + path, init)).status
  expect(await status('/rpc', { method: 'POST', body: '{}' })).toBe(401)
  expect(await status('/healthz', { headers: { Origin: 'https://bad.test' } })).toBe(403)
  expect(await status('/healthz', { headers: { Origin: 'https://good.test' } })).toBe(200)
  const headers = { Authorization: `Bearer ${token}`, 'Content-Type': 'application/json' }
  expect(await status('/rpc', { method: 'POST', headers, body: ' '.repeat(1024 * 1024 + 1) })).toBe(413)

  server.end()
  expect(await server.ended).toBe(0)
})
