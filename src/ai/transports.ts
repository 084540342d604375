import { newId } from '../base/id'
import { isRecord } from '../base/record'
import { tryJson } from '../base/try-json'
import { i18n } from '../locales/i18n'
import { isHostedRelay } from './hosted-provider'
import {
  type AiHttpResponse,
  type AiProvider,
  type AiTransport,
  abortError,
  httpResponse,
  type PostOptions,
  UnreachableError,
} from './model/transport'

/** The way to a provider's model: in the window through the host, in a browser tab from the page itself. */
export function createAiTransport(provider?: AiProvider): AiTransport {
  if (window.aiChatApi) return new DesktopGatewayTransport()
  return provider?.apiKey === '' && isHostedRelay(provider) ? new RelayTransport() : new DirectTransport()
}

/** Whoever shows what is left of the plan, or who is signed in, looks again. */
const announce = (status: number): boolean =>
  window.dispatchEvent(new Event(status === 401 ? 'korrindal:session-expired' : 'korrindal:credits-changed'))

export class DesktopGatewayTransport implements AiTransport {
  async post(url: string, options: PostOptions): Promise<AiHttpResponse> {
    const { headers, body, words, signal, timeoutMs = 0 } = options
    if (signal?.aborted) throw abortError('The AI request was aborted.')
    const gateway = window.aiChatApi!
    const requestId = newId('ai-')
    let stop = () => {}
    const stopped = new Promise<never>((_, reject) => {
      stop = () => {
        gateway.cancel(requestId).catch(() => {})
        reject(abortError('The AI request was cancelled or timed out.'))
      }
    })
    signal?.addEventListener('abort', stop, { once: true })
    try {
      const request = gateway.request({ requestId, url, headers, body, words, timeoutMs })
      const answer = await Promise.race([request, stopped])
      if (answer.success) {
        announce(answer.status)
        return httpResponse(answer.status, answer.statusText, answer.bodyText)
      }
      switch (answer.kind) {
        case 'aborted':
          throw abortError(answer.error || 'The AI request was cancelled.')
        case 'validation':
          throw new Error(answer.error || 'The AI request was rejected.')
        default:
          throw new UnreachableError(
            answer.error || 'Cannot reach the AI service through the desktop gateway.',
          )
      }
    } finally {
      signal?.removeEventListener('abort', stop)
    }
  }
}

/** Speaks with the hosted service's relay on the page's own origin, which knows the user by a cookie. */
export class RelayTransport implements AiTransport {
  async post(url: string, options: PostOptions): Promise<AiHttpResponse> {
    const send = (token: string) =>
      fetchOnce(url, {
        ...options,
        headers: { ...options.headers, 'x-csrf-token': token },
        credentials: 'include',
      })
    let response = await send(tokenInCookie() ?? (await freshToken(options.signal)))
    if (response.status === 403) {
      const problem = tryJson(await response.text())
      if (isRecord(problem) && problem.error === 'csrf_invalid') {
        response = await send(await freshToken(options.signal))
      }
    }
    announce(response.status)
    return response
  }
}

/** For a provider of somebody else's with a key of its own. */
export class DirectTransport implements AiTransport {
  post(url: string, options: PostOptions): Promise<AiHttpResponse> {
    return fetchOnce(url, options)
  }
}

async function fetchOnce(
  url: string,
  { timeoutMs, signal, ...request }: PostOptions & RequestInit,
): Promise<AiHttpResponse> {
  // Whoever can stop the request also knows when it takes too long.
  const limit = signal ?? (timeoutMs ? AbortSignal.timeout(timeoutMs) : undefined)
  return reached(async () => {
    // A redirect would carry the key and the texts to another address.
    const response = await fetch(url, { ...request, signal: limit, redirect: 'error' })
    return httpResponse(response.status, response.statusText, await response.text())
  })
}

/** All that a browser says of a server that it can't reach is a `TypeError`. */
const reached = <Result>(work: () => Promise<Result>): Promise<Result> =>
  work().catch((error) => {
    throw error instanceof TypeError ? new UnreachableError(error.message) : error
  })

function tokenInCookie(): string | undefined {
  for (const cookie of document.cookie.split(';')) {
    const [, name = '', value = ''] = /^([^=]*)=?(.*)$/s.exec(cookie)!
    if (name.trim() !== 'kr_csrf') continue
    try {
      return decodeURIComponent(value.trim()) || undefined
    } catch {
      return undefined
    }
  }
  return undefined
}

async function freshToken(signal?: AbortSignal): Promise<string> {
  const answer = await reached(async () => {
    const response = await fetch('/api/auth/csrf', { credentials: 'include', cache: 'no-store', signal })
    return response.ok ? tryJson(await response.text()) : undefined
  })
  const token = isRecord(answer) && typeof answer.csrfToken === 'string' ? answer.csrfToken.trim() : ''
  if (!token || token.length > 512) throw new Error(i18n.t('aiChat.relayUnavailable'))
  return token
}
