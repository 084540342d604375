import type { OAuth2Token } from './model/auth/auth-config'

/** A token that ends sooner may not live to see the request arrive. */
export const leastLifeMs = 30_000

export const endsWithin = ({ expiresAt }: OAuth2Token, ms: number): boolean =>
  expiresAt !== undefined && expiresAt <= Date.now() + ms

/** By the access token whose place they take. */
const renewals = new Map<string, Promise<OAuth2Token>>()

/**
 * The token that takes the place of this one, asked for once by all who hold it: a provider that sees a refresh token
 * twice takes the second for a thief's and ends the whole sign-in.
 */
export async function renewedToken(
  old: OAuth2Token,
  ask: (old: OAuth2Token) => Promise<OAuth2Token>,
): Promise<OAuth2Token> {
  const known = renewals.get(old.accessToken)
  if (known) {
    const next = await known
    return endsWithin(next, leastLifeMs) ? renewedToken(next, ask) : next
  }
  const renewal = ask(old).then((answer) => {
    // A server that hands out the same one again has nothing newer.
    if (answer.accessToken === old.accessToken) renewals.delete(old.accessToken)
    // Not every server sends a new refresh token: then the old one stays good.
    return { ...answer, refreshToken: answer.refreshToken || old.refreshToken }
  })
  renewals.set(old.accessToken, renewal)
  renewal.catch(() => renewals.delete(old.accessToken))
  return renewal
}
