import type { AuthConfig, OAuth2Config, OAuth2Token } from './auth-config'

/** The record with this token in use. Its fields are also where requests look for the credential. */
export const mergeOAuth2Token = (auth: AuthConfig, token: OAuth2Token): AuthConfig => ({
  ...auth,
  oauth2Token: token,
  parameters: {
    ...auth.parameters,
    accessToken: token.accessToken,
    headerPrefix: token.tokenType || 'Bearer',
  },
})

/** What the server said of the token that is sent; nothing of one that somebody has typed or pasted in its place. */
export const tokenInUse = ({ parameters, oauth2Token }: AuthConfig): OAuth2Token | undefined =>
  (parameters?.accessToken ?? oauth2Token?.accessToken) === oauth2Token?.accessToken ? oauth2Token : undefined

/** The record after its token was refreshed; the saved copy of the old one follows. */
export function withRefreshedToken(auth: AuthConfig, token: OAuth2Token): AuthConfig {
  const old = auth.oauth2Token
  const oauth2Tokens = auth.oauth2Tokens?.map((saved) =>
    saved.accessToken === old?.accessToken ? { ...saved, ...token } : saved,
  )
  return mergeOAuth2Token({ ...auth, ...(oauth2Tokens && { oauth2Tokens }) }, token)
}

/** The configuration with each of its texts passed through `replace`. */
export function substituteAuthVariables(
  config: OAuth2Config,
  replace: (text: string) => string,
): OAuth2Config {
  const filled = Object.entries(config).map(([name, value]) => [
    name,
    typeof value === 'string' ? replace(value) : value,
  ])
  return {
    ...Object.fromEntries(filled),
    ...(Array.isArray(config.extraParameters) && {
      extraParameters: config.extraParameters.map((extra) => ({
        ...extra,
        name: replace(extra.name),
        value: replace(extra.value),
      })),
    }),
  }
}
