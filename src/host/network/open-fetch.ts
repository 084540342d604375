import type { Dispatcher, RequestInit } from 'undici'
import { isCredentialHeader } from '../../openapi/secrets/credential-header'
import type { TransportOptions } from '../../request/model/transport-options'
import { transportFrom } from './transport'

/** The platform's `fetch` over the user's proxy and certificates, for one server. Whoever opens it closes it. */
export async function openFetch(url: URL, transport: TransportOptions = {}) {
  // Much code for a start that may need none of it.
  const [{ fetch }, { openDispatcher }] = await Promise.all([import('undici'), import('./open-dispatcher')])
  const way = await openDispatcher(url, transportFrom(transport))
  const dispatcher = way.compose(withoutKeysBeyond(url.origin))
  return {
    fetch: ((target: string | URL, init?: unknown) =>
      fetch(target, { ...(init as RequestInit), dispatcher })) as unknown as typeof globalThis.fetch,
    close: () => void way.destroy().catch(() => {}),
  }
}

/** The platform's `fetch` takes "Authorization" alone from what a redirect leads elsewhere. */
const withoutKeysBeyond =
  (home: string): Dispatcher.DispatcherComposeInterceptor =>
  (dispatch) =>
  (options, handler) => {
    const isHome = new URL(String(options.origin)).origin === home
    const headers = Object.entries((options.headers ?? {}) as Record<string, string>)
    const others = () => headers.filter(([name, value]) => !isCredentialHeader(name, value))
    return dispatch(isHome ? options : { ...options, headers: Object.fromEntries(others()) }, handler)
  }
