import type { OAuth2Token } from '../../request/model/auth/auth-config'
import type { Opaque } from '../answers'
import type { Line } from '../line'

/** These three fail by throwing: the page reads the message of the rejection. */
export interface OAuth2Requests {
  'oauth2:authorize': (ask: Opaque) => OAuth2Token
  'oauth2:refresh': (ask: { config: Opaque; refreshToken: string }) => OAuth2Token
  'oauth2:cancel': () => void
}

/** Signing in waits for a person in another window, so nothing here times out; the page ends it with `cancel`. */
export function oauth2Api(line: Line) {
  const send = <C extends keyof OAuth2Requests>(channel: C, payload?: unknown) =>
    line.request(channel, payload) as Promise<ReturnType<OAuth2Requests[C]>>
  return {
    authorize: (config: Opaque) => send('oauth2:authorize', config),
    refresh: (config: Opaque, refreshToken: string) => send('oauth2:refresh', { config, refreshToken }),
    cancel: () => send('oauth2:cancel'),
  }
}
