import type { Services } from '../../../bridge/services'
import type { AuthConfig } from '../../../request/model/auth/auth-config'
import { substituteAuthVariables, withRefreshedToken } from '../../../request/model/auth/oauth2-token'
import type { Translate } from '../../../request/model/translate'
import { substituteVariables, type Variable } from '../../../request/model/variables'
import { oauth2Order } from '../../../request/oauth2-order'

/** A token that ends sooner may not live to see the request arrive. */
const leastLifeMs = 30_000

const renewed = new WeakSet<AuthConfig>()

/** Whether the record differs from the one before it only by a token that took the place of an expiring one. */
export const hasFreshToken = (auth: AuthConfig): boolean => renewed.has(auth)

/** The record itself, or with a new token when the old one is about to expire. */
export async function refreshExpiringOAuth2Token(
  auth: AuthConfig,
  variables: readonly Variable[],
  oauth2Api: Services['oauth2Api'] | undefined,
  t: Translate,
): Promise<AuthConfig> {
  const { type, oauth2 = {}, oauth2Token } = auth
  const { expiresAt, refreshToken } = oauth2Token ?? {}
  if (type !== 'oauth2' || !oauth2.autoRefresh || !expiresAt) return auth
  if (expiresAt > Date.now() + leastLifeMs) return auth
  if (!oauth2Api) throw new Error(t('auth.oauth2.refreshDesktopError'))
  if (!refreshToken && oauth2.grantType !== 'client_credentials') {
    throw new Error(t('auth.oauth2.expiredNoRefreshError'))
  }
  const filled = substituteAuthVariables(oauth2, (text) => substituteVariables(text, variables))
  const config = await oauth2Order(filled, oauth2)
  const token = refreshToken
    ? await oauth2Api.refresh(config, refreshToken)
    : await oauth2Api.authorize(config)
  const fresh = withRefreshedToken(auth, token)
  renewed.add(fresh)
  return fresh
}
