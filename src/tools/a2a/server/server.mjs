// An A2A 1.0 agent in front of an HTTP service of yours. README.md tells how to set it up.
import { randomUUID, timingSafeEqual } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { AgentCard, Message } from '@a2a-js/sdk'
import { AgentEvent, DefaultRequestHandler, InMemoryTaskStore } from '@a2a-js/sdk/server'
import { jsonRpcHandler, restHandler } from '@a2a-js/sdk/server/express'
import { A2AService, grpcService } from '@a2a-js/sdk/server/grpc'
import { Server, ServerCredentials } from '@grpc/grpc-js'
import express from 'express'
import { FlattenedSign, importJWK } from 'jose'
import { canonicalizeA2ACard, schema } from './canonicalize.mjs'

const mostBytes = 1024 * 1024
const mostCalls = 32

function stop(message) {
  console.error(message)
  process.exit(1)
}

function urlFrom(text, message) {
  const url = URL.canParse(text) ? new URL(text) : undefined
  const isWeb = url && /^https?:$/.test(url.protocol) && !url.username && !url.password
  return isWeb ? url : stop(message)
}

function portFrom(text) {
  const port = Number(text)
  return Number.isInteger(port) && port >= 1 && port <= 65535 ? port : stop('Invalid listen port.')
}

const { env } = process
const token = env.A2A_TOKEN ?? ''
if (token.length < 32) stop('Set A2A_TOKEN to a random secret of at least 32 characters.')
const handlerUrl = urlFrom(env.HANDLER_URL, 'Invalid HANDLER_URL.')
const noOrigin = 'PUBLIC_URL must be an HTTP(S) origin.'
const publicUrl = urlFrom(env.PUBLIC_URL || 'http://localhost:9999', noOrigin)
if (publicUrl.href !== `${publicUrl.origin}/`) stop(noOrigin)
const host = env.HOST || '127.0.0.1'
const port = portFrom(env.PORT || 9999)
const grpcPort = portFrom(env.GRPC_PORT || 9998)
const hasTls = Boolean(env.TLS_CERT_FILE && env.TLS_KEY_FILE)
if (!hasTls && host !== '127.0.0.1' && host !== '::1') {
  stop('Non-loopback gRPC requires TLS_CERT_FILE and TLS_KEY_FILE.')
}
const grpcUrl = env.GRPC_PUBLIC_URL || `${hasTls ? 'https' : 'http'}://localhost:${grpcPort}`
const origins = (env.CORS_ORIGINS ?? '')
  .split(',')
  .map((origin) => origin.trim())
  .filter(Boolean)

// Who the agent is

const card = {
  ...JSON.parse(readFileSync(new URL('agent-card.json', import.meta.url), 'utf8')),
  capabilities: { streaming: true, pushNotifications: false, extendedAgentCard: false },
  supportedInterfaces: [
    { url: `${publicUrl.origin}/rpc`, protocolBinding: 'JSONRPC', protocolVersion: '1.0' },
    { url: `${publicUrl.origin}/rest`, protocolBinding: 'HTTP+JSON', protocolVersion: '1.0' },
    { url: grpcUrl, protocolBinding: 'GRPC', protocolVersion: '1.0' },
  ],
  securitySchemes: { bearer: { httpAuthSecurityScheme: { scheme: 'Bearer' } } },
  securityRequirements: [{ schemes: { bearer: { list: [] } } }],
}

/** Signs the card; answers the keys that others can check it with. */
async function sign(file) {
  const jwk = JSON.parse(readFileSync(file, 'utf8'))
  const { alg, kid } = jwk
  if (!kid || !['ES256', 'RS256', 'PS256', 'EdDSA'].includes(alg)) {
    stop('Signing JWK requires kid and an allowed alg.')
  }
  const content = new TextEncoder().encode(canonicalizeA2ACard(card, schema))
  const signed = await new FlattenedSign(content)
    .setProtectedHeader({ alg, kid, typ: 'JOSE' })
    .sign(await importJWK(jwk, alg))
  card.signatures = [{ protected: signed.protected, signature: signed.signature }]
  const { d, p, q, dp, dq, qi, oth, k, ...publicKey } = jwk
  return { keys: [{ ...publicKey, key_ops: ['verify'] }] }
}
const publicKeys = env.SIGNING_JWK_FILE ? await sign(env.SIGNING_JWK_FILE) : undefined

// Who may call

const expected = Buffer.from(`Bearer ${token}`)
function isAuthenticated(authorization) {
  const given = Buffer.from(String(authorization ?? ''))
  return given.length === expected.length && timingSafeEqual(given, expected)
}
const client = { isAuthenticated: true, userName: 'configured-client' }

// What happens with a message

const calls = new Set()

async function askHandler(message, contextId) {
  if (calls.size >= mostCalls) throw new Error('Agent is busy; retry later.')
  const call = new AbortController()
  const timer = setTimeout(() => call.abort(), 60_000)
  calls.add(call)
  try {
    const response = await fetch(handlerUrl, {
      method: 'POST',
      headers: {
        'Content-Type': 'application/json',
        ...(env.HANDLER_TOKEN && { Authorization: `Bearer ${env.HANDLER_TOKEN}` }),
      },
      body: JSON.stringify({ message: Message.toJSON(message), contextId }),
      redirect: 'error',
      signal: call.signal,
    })
    if (!response.ok) throw new Error(`Business handler returned HTTP ${response.status}`)
    const pieces = []
    let size = 0
    for await (const piece of response.body ?? []) {
      size += piece.length
      if (size > mostBytes) throw new Error('Handler response exceeds 1 MiB.')
      pieces.push(piece)
    }
    const answer = JSON.parse(Buffer.concat(pieces).toString('utf8'))
    if (!Array.isArray(answer?.parts) || answer.parts.length === 0) {
      throw new Error('Handler must return an A2A Message with nonempty parts.')
    }
    return Message.fromJSON({ ...answer, messageId: randomUUID(), contextId, role: 'ROLE_AGENT' })
  } finally {
    clearTimeout(timer)
    calls.delete(call)
  }
}

const requestHandler = new DefaultRequestHandler(AgentCard.fromJSON(card), new InMemoryTaskStore(), {
  async execute({ userMessage, contextId }, bus) {
    bus.publish(AgentEvent.message(await askHandler(userMessage, contextId)))
    bus.finished()
  },
  async cancelTask() {
    throw new Error('This stateless agent returns messages, not persistent tasks.')
  },
})

// HTTP

const app = express()
app.disable('x-powered-by')
app.use((request, response, next) => {
  const { origin } = request.headers
  if (origin) {
    response.vary('Origin')
    if (!origins.includes(origin)) return response.status(403).json({ error: 'Origin not allowed' })
    response.set({
      'Access-Control-Allow-Origin': origin,
      'Access-Control-Allow-Methods': 'GET, POST, DELETE, OPTIONS',
      'Access-Control-Allow-Headers': 'Authorization, Content-Type, A2A-Version, Accept',
    })
  }
  if (request.method === 'OPTIONS') return response.status(204).end()
  next()
})
app.get('/healthz', (_, response) => response.json({ ok: true }))
app.get('/.well-known/agent-card.json', (_, response) =>
  response.set('Cache-Control', 'public, max-age=60').json(card),
)
if (publicKeys) app.get('/.well-known/jwks.json', (_, response) => response.json(publicKeys))
app.use((request, response, next) => {
  if (isAuthenticated(request.headers.authorization)) next()
  else response.status(401).json({ error: 'Unauthorized' })
})
app.use(express.json({ limit: '1mb', type: ['application/json', 'application/a2a+json'] }))
const userBuilder = async () => client
app.use('/rpc', jsonRpcHandler({ requestHandler, userBuilder }))
app.use('/rest', restHandler({ requestHandler, userBuilder }))
// Express knows a handler of errors by its four parameters.
app.use((error, _request, response, _next) => {
  response.status(error.type === 'entity.too.large' ? 413 : 400).json({ error: 'Invalid request' })
})
const http = createServer({ requestTimeout: 65_000, headersTimeout: 10_000 }, app)

// gRPC

const grpc = new Server({
  'grpc.max_receive_message_length': mostBytes,
  'grpc.max_send_message_length': mostBytes,
})
grpc.addService(
  A2AService,
  grpcService({
    requestHandler,
    async userBuilder(call) {
      if (isAuthenticated(call.metadata.get('authorization')[0])) return client
      throw new Error('Unauthorized')
    },
  }),
)
const credentials = hasTls
  ? ServerCredentials.createSsl(null, [
      { private_key: readFileSync(env.TLS_KEY_FILE), cert_chain: readFileSync(env.TLS_CERT_FILE) },
    ])
  : ServerCredentials.createInsecure()

await Promise.all([
  new Promise((resolve, reject) => http.once('error', reject).listen(port, host, resolve)),
  new Promise((resolve, reject) => {
    const address = `${host.includes(':') ? `[${host}]` : host}:${grpcPort}`
    grpc.bindAsync(address, credentials, (error) => (error ? reject(error) : resolve()))
  }),
]).catch((error) => stop(error.message))
console.log('A2A HTTP and gRPC listeners ready.')

let isEnding = false
function end() {
  if (isEnding) return
  isEnding = true
  for (const call of calls) call.abort()
  http.close()
  grpc.tryShutdown(() => {})
  setTimeout(() => {
    grpc.forceShutdown()
    http.closeAllConnections()
  }, 5000).unref()
}
process.on('SIGTERM', end).on('SIGINT', end)
