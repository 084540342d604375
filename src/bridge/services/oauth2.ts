import type { OAuth2Config, OAuth2Token } from '../../request/model/auth/auth-config'
import type { CredentialHome } from '../../request/model/credentials/credential-home'
import type { Line } from '../line'

/** Variables are filled in. */
export interface OAuth2Request extends OAuth2Config {
  /** Whose credentials it takes to the server that gives tokens. */
  home?: CredentialHome
  /** For each exchange with the server, never for the person who signs in; 0 waits for ever. */
  timeoutMs?: number
  /** What a browser says when it has come back; English without. */
  farewell?: string
}

/** These three fail by throwing: the page reads the message of the rejection. */
export interface OAuth2Requests {
  'oauth2:authorize': (ask: OAuth2Request) => OAuth2Token
  'oauth2:refresh': (ask: { config: OAuth2Request; refreshToken: string }) => OAuth2Token
  'oauth2:cancel': () => void
}

/** Signing in waits for a person in another window, so nothing here times out; the page ends it with `cancel`. */
export function oauth2Api(line: Line) {
  const send = <C extends keyof OAuth2Requests>(channel: C, payload?: unknown) =>
    line.request(channel, payload) as Promise<ReturnType<OAuth2Requests[C]>>
  return {
    authorize: (config: OAuth2Request) => send('oauth2:authorize', config),
    refresh: (config: OAuth2Request, refreshToken: string) =>
      send('oauth2:refresh', { config, refreshToken }),
    cancel: () => send('oauth2:cancel'),
  }
}
