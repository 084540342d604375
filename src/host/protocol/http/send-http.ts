/*
 * Carries out one HTTP exchange, from the first request to the body of the last answer. Each hop
 * opens a dispatcher of its own, adds the cookies kept for that address, sends, stores new cookies
 * and then either follows a redirect or reads the body. Time limit, warnings and duration span all
 * hops.
 */
import type { CookieJar } from 'tough-cookie'
import { type Dispatcher, request as send } from 'undici'
import { keepCookies, withKeptCookies } from './kept-cookies'
import { openDispatcher } from './open-dispatcher'
import { acceptedEncodings, decodeText, readBody } from './read-body'
import { type HttpRequest, type HttpResponse, RequestFailure } from './request'
import type { Transport } from './transport'

export interface HttpLimits {
  /** For the whole exchange; 0 waits for ever. */
  timeoutMs: number
  /**
   * In bytes, counted after unpacking; a body of exactly this size still passes.
   */
  maxResponseSize: number
  followRedirects: boolean
  maxRedirects: number
}

/** Sends a request and reads the answer, over redirects if so wished. Any status is an answer. */
export async function sendHttp(
  request: HttpRequest,
  transport: Transport,
  limits: HttpLimits,
  stopped: AbortSignal,
  /** Absent for a request that neither gets nor leaves cookies. */
  cookies?: CookieJar,
): Promise<{ response: HttpResponse; warnings: string[] }> {
  const started = performance.now()
  // Made once before the loop, so that redirects share one time limit and don't each start a new
  // one.
  const signal =
    limits.timeoutMs > 0 ? AbortSignal.any([stopped, AbortSignal.timeout(limits.timeoutMs)]) : stopped
  const warnings = new Set<string>()
  try {
    let current = request
    for (let redirects = 0; ; redirects++) {
      const way = await openDispatcher(current.url, transport)
      for (const warning of way.warnings) warnings.add(warning)
      try {
        // The kept cookies go into a copy for this hop only. `current` stays without them, so that
        // the next hop picks those that suit its own address.
        const headers = cookies ? await withKeptCookies(cookies, current) : current.headers
        const answer = await send(current.url, {
          method: current.method as Dispatcher.HttpMethod,
          headers: withDefaults(headers).flat(),
          body: current.body,
          dispatcher: way.dispatcher,
          signal,
        })
        // Has to come before the redirect is followed, since the next hop may need a cookie that
        // this answer sets, as after a login.
        if (cookies) await keepCookies(cookies, current.url, answer.headers['set-cookie'])
        const next = limits.followRedirects ? redirected(current, answer) : undefined
        if (!next) {
          const response = await readResponse(answer, limits.maxResponseSize)
          const durationMs = Math.round(performance.now() - started)
          return { response: { ...response, url: current.url.href, durationMs }, warnings: [...warnings] }
        }
        // With a limit of 2, two redirects are followed and the third one throws. A limit of 0
        // fails at the first.
        if (redirects >= limits.maxRedirects) {
          throw new RequestFailure('redirect_limit', `Exceeded maxRedirects (${limits.maxRedirects})`)
        }
        current = next
      } finally {
        // Runs after the body has been read, because `readResponse` is awaited inside the `try`.
        // For a redirect it also discards the body that nobody reads.
        void way.dispatcher.destroy().catch(() => {})
      }
    }
  } catch (error) {
    // The error itself may take many forms once the signal has fired. If the caller has not
    // stopped the request, only the time limit can have done it.
    if (signal.aborted && !stopped.aborted) {
      throw new RequestFailure('timeout', `Request timed out after ${limits.timeoutMs} ms`)
    }
    throw error
  }
}

function withDefaults(headers: HttpRequest['headers']): HttpRequest['headers'] {
  const given = new Set(headers.map(([name]) => name.toLowerCase()))
  const defaults: HttpRequest['headers'] = [
    ['Accept', '*/*'],
    ['Accept-Encoding', acceptedEncodings],
    ['User-Agent', 'Korrindal'],
  ]
  return [...defaults.filter(([name]) => !given.has(name.toLowerCase())), ...headers]
}

async function readResponse(
  { statusCode, statusText, headers, body }: Dispatcher.ResponseData,
  maxResponseSize: number,
): Promise<Omit<HttpResponse, 'url' | 'durationMs'>> {
  const bytes = await readBody(body, [headers['content-encoding'] ?? ''].flat().join(), maxResponseSize)
  const given = Object.entries(headers).filter(
    (entry): entry is [string, string | string[]] => entry[1] !== undefined,
  )
  return {
    status: statusCode,
    statusText,
    headers: Object.fromEntries(given),
    body: decodeText(bytes, String(headers['content-type'] ?? '')),
  }
}

const credentials = /^(?:authorization|cookie|proxy-authorization)$/i
const aboutBody = /^content-/i

/** The request that a redirect asks for. Another server gets no credentials. */
function redirected(request: HttpRequest, answer: Dispatcher.ResponseData): HttpRequest | undefined {
  const { statusCode } = answer
  const location = [answer.headers.location].flat()[0]
  if (!location || ![301, 302, 303, 307, 308].includes(statusCode)) return undefined
  const url = new URL(location, request.url)
  // A redirect to another scheme is not followed; the redirect itself then becomes the answer.
  if (!/^https?:$/.test(url.protocol)) return undefined
  // A POST turns into a GET on 301 and 302, and anything but HEAD does on 303. 307 and 308 keep
  // method and body.
  const becomesGet =
    (statusCode === 303 && request.method !== 'HEAD') || (statusCode < 303 && request.method === 'POST')
  // The origin includes scheme and port, so going from http to https on the same host already
  // counts as elsewhere.
  const isElsewhere = url.origin !== request.url.origin
  const headers = request.headers.filter(
    ([name]) =>
      !/^host$/i.test(name) &&
      !(isElsewhere && credentials.test(name)) &&
      !(becomesGet && aboutBody.test(name)),
  )
  return becomesGet ? { method: 'GET', url, headers } : { ...request, url, headers }
}
