import type { OAuth2Token } from './model/auth/auth-config'

/** A token that ends sooner may not live to see the request arrive. */
const leastLifeMs = 30_000

/** When each renewed access token came. */
const arrivals = new Map<string, number>()

/**
 * Whether it is time for another one. Where tokens live shortly a new one is good for half its life: each request would
 * renew it otherwise, and with that end the token of the request before.
 */
export function isEnding({ accessToken, expiresAt }: OAuth2Token): boolean {
  if (expiresAt === undefined) return false
  const arrival = arrivals.get(accessToken)
  const least = arrival === undefined ? leastLifeMs : Math.min(leastLifeMs, (expiresAt - arrival) / 2)
  return expiresAt <= Date.now() + least
}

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
    return isEnding(next) ? renewedToken(next, ask) : next
  }
  const renewal = ask(old).then((answer) => {
    // A server that hands out the same one again has nothing newer.
    if (answer.accessToken === old.accessToken) renewals.delete(old.accessToken)
    arrivals.set(answer.accessToken, Date.now())
    // Not every server sends a new refresh token: then the old one stays good.
    return { ...answer, refreshToken: answer.refreshToken || old.refreshToken }
  })
  renewals.set(old.accessToken, renewal)
  renewal.catch(() => renewals.delete(old.accessToken))
  return renewal
}
