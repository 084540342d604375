import type { OAuth2Request } from '../../bridge/services/oauth2'
import type { OAuth2Token } from '../../request/model/auth/auth-config'
import type { Routed } from '../../request/model/transport-options'
import { unlessAborted } from '../abort-signals'
import type { Caller, Host } from '../host'
import { CredentialGuard } from '../network/credential-guard'
import { routed } from '../settings/stored-transport'
import { authorizeUser } from './authorize-user'
import { type Flow, requestToken } from './request-token'

interface Running {
  caller: Caller
  kind: 'interactive' | 'direct' | 'refresh'
  stop: AbortController
}

/** Gets and renews access tokens. These fail by throwing: the page reads the text of the rejection. */
export function serveOAuth2(host: Host): void {
  const running = new Set<Running>()
  const cancel = (which: (flow: Running) => boolean) => {
    for (const flow of running) if (which(flow)) flow.stop.abort(new Error('Authorization cancelled.'))
  }

  const run = async (
    caller: Caller,
    { home }: OAuth2Request,
    kind: Running['kind'],
    work: (flow: Flow) => Promise<OAuth2Token>,
  ): Promise<OAuth2Token> => {
    // A person signs in at one place at a time.
    if (kind === 'interactive') cancel((flow) => flow.kind === kind)
    const flow = { caller, kind, stop: new AbortController() }
    running.add(flow)
    const stopped = AbortSignal.any([flow.stop.signal, caller.gone])
    try {
      const guard = new CredentialGuard(home, (wish) => host.askForCredentials(caller, wish))
      return await unlessAborted(stopped, work({ stopped, guard }))
    } finally {
      running.delete(flow)
    }
  }

  host.handle('oauth2:authorize', (config, caller) => {
    const isInteractive = config.grantType !== 'password' && config.grantType !== 'client_credentials'
    return run(caller, config, isInteractive ? 'interactive' : 'direct', async (flow) =>
      authorize(await routed(config, host.folder), { host, caller, ...flow }),
    )
  })

  host.handle('oauth2:refresh', ({ config, refreshToken }, caller) => {
    if (!refreshToken) throw new Error('This token has expired and has no refresh token. Authorize again.')
    const grant = { grant_type: 'refresh_token', refresh_token: refreshToken }
    return run(caller, config, 'refresh', async (flow) => ({
      // A server that keeps the old one in force does not repeat it.
      refreshToken,
      ...(await requestToken(await routed(config, host.folder), 'refresh', grant, flow)),
    }))
  })

  // A refresh that is called off has still used up its token, and its user would be signed out.
  host.handle('oauth2:cancel', (_, caller) =>
    cancel((flow) => flow.caller === caller && flow.kind !== 'refresh'),
  )
}

function authorize(
  config: Routed<OAuth2Request>,
  place: Flow & { host: Host; caller: Caller },
): Promise<OAuth2Token> {
  const { grantType, scope, username, password } = config
  switch (grantType) {
    case 'client_credentials':
      return requestToken(config, 'token', { grant_type: grantType, scope }, place)
    case 'password':
      return requestToken(config, 'token', { grant_type: grantType, scope, username, password }, place)
    default:
      return authorizeUser(config, place)
  }
}
