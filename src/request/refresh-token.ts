import { errorText } from '../base/error-text'
import type { AuthConfig, OAuth2Token } from './model/auth/auth-config'
import { effectiveOAuth2Config, oauth2FailureText, withWholeEndpoints } from './model/auth/oauth2-config'
import { substituteAuthVariables, tokenInUse, withRefreshedToken } from './model/auth/oauth2-token'
import { requestError } from './model/request-error'
import type { RequestContext } from './model/sending/request-context'
import { substituteVariables } from './model/variables'
import { oauth2Order } from './oauth2-order'
import { isEnding, renewedToken } from './renewed-tokens'

const renewed = new WeakSet<AuthConfig>()

/** Whether the record differs from the one before it only by a token that took the place of an expiring one. */
export const hasFreshToken = (auth: AuthConfig): boolean => renewed.has(auth)

/** The record itself, or with a new token when the old one is about to expire. */
export async function refreshExpiringOAuth2Token(
  auth: AuthConfig,
  { variables, baseUrl, t }: Pick<RequestContext, 'variables' | 'baseUrl' | 't'>,
): Promise<AuthConfig> {
  const { oauth2 = {} } = auth
  const config = effectiveOAuth2Config(auth)
  const token = tokenInUse(auth)
  if (auth.type !== 'oauth2' || !config.autoRefresh || !token || !isEnding(token)) return auth
  const { oauth2Api } = window
  const fail = (text: string) => requestError('sign_in', text)
  const isGrantedAnew = !token.refreshToken && config.grantType === 'client_credentials'
  if (!oauth2Api) throw fail(t('auth.oauth2.refreshDesktopError'))
  if (!token.refreshToken && !isGrantedAnew) throw fail(t('auth.oauth2.expiredNoRefreshError'))
  const ask = async ({ refreshToken }: OAuth2Token) => {
    const filled = substituteAuthVariables(config, (text) => substituteVariables(text, variables, baseUrl))
    const order = await oauth2Order(withWholeEndpoints(filled, baseUrl), oauth2)
    return refreshToken ? oauth2Api.refresh(order, refreshToken) : oauth2Api.authorize(order)
  }
  try {
    const fresh = withRefreshedToken(auth, await renewedToken(token, ask))
    renewed.add(fresh)
    return fresh
  } catch (error) {
    throw fail(oauth2FailureText(errorText(error), config, !isGrantedAnew, t) ?? errorText(error))
  }
}
