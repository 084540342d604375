/*
 * Serves the AI addresses for a page in a browser tab and passes every other request on to `next`.
 * A visit with the key sets a cookie; the requests after it are checked for their origin, that
 * cookie and, where they post, a token that the page has to fetch first. What passes goes through
 * `ask` to the model or service named by the environment, and status and body come back.
 * Environment and token are settled once, when the relay is made.
 */
import { randomUUID } from 'node:crypto'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { addressesMeant, type OwnModel } from '../../ai/model/own-model'
import type { AiBackend } from '../../bridge/services/ai'
import { isOwnUser } from '../network/own-user'
import { aiAddresses } from './answer-ai-address'
import { postOnce } from './post-once'

/**
 * In bytes: 20 times 1,048,576, which is 20,971,520.
 */
const largestRequest = 20 * 2 ** 20

/**
 * Answers a page in a browser tab what the host answers the window, below "/api/ai" of the page's own origin. Which
 * model that is, the environment says. It costs its user money, so it answers only the browser that has followed a link
 * with the key.
 *
 * @param key what `?enter=…` has to say
 */
export function aiRelay(key: string, env: NodeJS.ProcessEnv = process.env) {
  const { KORRINDAL_SERVICE: service, KORRINDAL_MODEL: model } = env
  const own: OwnModel | null = model
    ? {
        address: addressesMeant(env.KORRINDAL_MODEL_ADDRESS ?? '')[0]!,
        model,
        key: env.KORRINDAL_MODEL_KEY ?? '',
      }
    : null
  const ask = aiAddresses({ transport: postOnce(async () => ({})), service, ownModel: async () => own })
  const token = randomUUID()

  return async (request: IncomingMessage, response: ServerResponse, next: () => void) => {
    const { method, url = '', headers } = request
    const send = (status: number, body: string) =>
      response
        .writeHead(status, { 'content-type': 'application/json', 'cache-control': 'no-store' })
        .end(body)
    // The key counts only as the whole query. Redirecting to the bare path then takes it out of
    // the address that the browser shows.
    const [path = '', query] = url.split('?')
    if (query === `enter=${key}`) {
      const cookie = `kr_enter=${key}; Path=/api; SameSite=Strict; HttpOnly`
      return response.writeHead(302, { location: path, 'set-cookie': cookie }).end()
    }
    if (!/^\/api\/(?:ai|auth)\//.test(path)) return next()
    // Pages of others must neither spend the user's money nor learn how.
    const isForeign = headers.origin && !isSameHost(headers.origin, headers.host)
    if (isForeign) return send(403, '{"error":"foreign_origin"}')
    // Whole pairs are compared, so a longer value that begins with the key does not fit. The
    // socket is looked at only once the cookie does.
    const isIn = headers.cookie?.split('; ').includes(`kr_enter=${key}`) && (await isOwnUser(request.socket))

    if (method === 'GET' && path === '/api/auth/csrf' && isIn) {
      response.setHeader('set-cookie', `kr_csrf=${token}; Path=/; SameSite=Strict`)
      return send(200, JSON.stringify({ csrfToken: token }))
    }
    if (method === 'GET' && path === '/api/ai/backend') {
      const there: AiBackend = own
        ? { kind: 'own', address: own.address, model: own.model, hasKey: own.key !== '' }
        : { kind: service ? 'service' : 'none' }
      // Who has not entered gets the same answer as where nothing is configured.
      const backend: AiBackend = isIn ? there : { kind: 'none' }
      return send(200, JSON.stringify(backend))
    }
    if (method !== 'POST') return send(404, '')
    if (!isIn || headers['x-csrf-token'] !== token) return send(403, '{"error":"csrf_invalid"}')

    const left = new AbortController()
    // This event also follows a complete answer, when there is nothing left to abort.
    response.once('close', () => left.abort())
    try {
      // The headers are made anew, so the cookie and the token of the page are not handed to
      // `ask`.
      const answer = await ask(path.slice('/api/ai'.length), {
        headers: { 'Content-Type': 'application/json' },
        body: await textOf(request),
        signal: left.signal,
      })
      return send(answer.status, await answer.text())
    } catch {
      return send(502, '')
    }
  }
}

async function textOf(request: IncomingMessage): Promise<string> {
  const pieces: Buffer[] = []
  let size = 0
  for await (const piece of request) {
    size += piece.length
    // Checked before the piece is kept, so what is held in memory stays within the limit.
    if (size > largestRequest) throw new Error('The request is too large.')
    pieces.push(piece)
  }
  // Decoded only when joined, because a character of several bytes may be split between two
  // pieces.
  return Buffer.concat(pieces).toString('utf8')
}

/**
 * The origin "null", which browsers send for sandboxed pages, is no URL and so counts as foreign.
 */
const isSameHost = (origin: string, host = ''): boolean =>
  URL.canParse(origin) && new URL(origin).host === host
