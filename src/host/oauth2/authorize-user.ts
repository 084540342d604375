/*
 * Carries a user through a sign-in that ends in a redirect: it prepares a callback, sends the user
 * to the authorization address, waits for the address that comes back and turns it into a token.
 * An implicit answer holds the token already, any other a code that requestToken exchanges. One
 * state and one redirect address run through all the steps, so the callback must stand before the
 * address is built: only then is its port known.
 */
import { createHash, randomBytes } from 'node:crypto'
import type { OAuth2Request } from '../../bridge/services/oauth2'
import type { OAuth2Token } from '../../request/model/auth/auth-config'
import type { Routed } from '../../request/model/transport-options'
import { unlessAborted } from '../abort-signals'
import type { Caller, Host } from '../host'
import { awaitCallback } from './await-callback'
import { awaitAtPage } from './callback-at-page'
import { extraParameters, type Flow, requestToken, tokenFrom } from './request-token'

/** Lets the user sign in with the server's own page, and fetches the token for which that stands. */
export async function authorizeUser(
  config: Routed<OAuth2Request>,
  { host, caller, ...flow }: Flow & { host: Host; caller: Caller },
): Promise<OAuth2Token> {
  const { shell } = host
  const { stopped } = flow
  const { grantType, callbackUrl = '', useBrowser, farewell } = config
  const isImplicit = grantType === 'implicit'
  // A caller with an address gets a browser even for the implicit grant. Otherwise that grant
  // needs the window, since the server of awaitCallback never receives a fragment.
  const inBrowser = caller.address !== undefined || (useBrowser && !isImplicit)
  const state = randomBytes(16).toString('base64url')
  // A window needs nobody at the address, only a port that nobody else has.
  const atPage = caller.address && awaitAtPage(host, caller.address, callbackUrl, state, farewell)
  const callback =
    atPage ||
    (inBrowser || /:0(?=[/?#]|$)/.test(callbackUrl)
      ? await awaitCallback(callbackUrl, state, farewell)
      : undefined)
  try {
    const redirectUri = callback?.address ?? callbackUrl
    // 32 random bytes become 43 characters, the least that PKCE allows. A missing grantType gets a
    // verifier too.
    const verifier =
      grantType === 'authorization_code' || isImplicit ? undefined : randomBytes(32).toString('base64url')
    const address = addressFor(config, { redirectUri, state, verifier })

    let arrived: string | null
    if (inBrowser) {
      if (!(await shell.openExternal(address))) throw new Error('The system browser could not be opened.')
      arrived = await unlessAborted(stopped, callback!.arrived)
    } else {
      arrived = await shell.signIn({ url: address, callback: redirectUri, network: config.network }, stopped)
    }
    if (!arrived) throw new Error('Authorization cancelled.')

    const answer = answerIn(arrived)
    // Comes before the error and the code are looked at, so a foreign answer gets no further.
    if (answer.get('state') !== state)
      throw new Error('The answer does not belong to this sign-in. Try again.')
    const problem = answer.get('error')
    if (problem) throw new Error(`Authorization failed: ${answer.get('error_description') || problem}`)
    if (isImplicit) return tokenFrom(Object.fromEntries(answer))
    return await requestToken(
      config,
      'token',
      {
        grant_type: 'authorization_code',
        code: answer.get('code') ?? '',
        redirect_uri: redirectUri,
        code_verifier: verifier,
      },
      flow,
    )
  } finally {
    // Runs after the exchange as well, whether it succeeds or throws, and gives up the port or the
    // entry in comingBack.
    callback?.close()
  }
}

/** Where the user signs in. */
function addressFor(
  config: OAuth2Request,
  { redirectUri, state, verifier }: { redirectUri: string; state: string; verifier?: string },
): string {
  const url = new URL(config.authUrl ?? '')
  const fields = {
    response_type: config.grantType === 'implicit' ? 'token' : 'code',
    client_id: config.clientId,
    redirect_uri: redirectUri,
    scope: config.scope,
    state,
    ...(verifier && {
      code_challenge: createHash('sha256').update(verifier).digest('base64url'),
      code_challenge_method: 'S256',
    }),
  }
  for (const [name, value] of Object.entries(fields)) if (value) url.searchParams.set(name, value)
  // Set after the fields, so an extra parameter replaces a field of the same name.
  for (const { name, value } of extraParameters(config, 'authorize')) url.searchParams.set(name, value)
  return url.href
}

/** A code comes in the query, a token in the fragment. */
function answerIn(address: string): URLSearchParams {
  const { searchParams, hash } = new URL(address)
  // With a name in both places, get() finds the one from the query, while Object.fromEntries keeps
  // the one from the fragment.
  return new URLSearchParams([...searchParams, ...new URLSearchParams(hash.slice(1))])
}
