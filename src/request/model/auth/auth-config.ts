export type AuthKind =
  | 'none'
  | 'bearer'
  | 'basic'
  | 'apikey'
  | 'digest'
  | 'oauth1'
  | 'oauth2'
  | 'jwt'
  | 'hawk'
  | 'aws4'
  | 'ntlm'
  | 'asap'
  | 'edgegrid'

/** The authentication of one request. Copied on every change. */
export interface AuthConfig {
  type: AuthKind
  /** Of the document's way to sign in, where the request follows it: all that follow one share what was entered. */
  scheme?: string
  /** API keys that the document wants in the same request, by the names of their schemes. All who need one share it. */
  keys?: Record<string, AuthConfig>
  /** As they were left when their user looked at another kind. */
  others?: Partial<Record<AuthKind, AuthConfig>>
  /** Names of the secrets that were entered before a restart, which keeps none: they have to be entered again. */
  forgotten?: string[]
  /** The fields of the kinds that only the desktop can apply. */
  parameters?: Record<string, string | boolean>

  /** Bearer. */
  token?: string
  /** Basic. */
  username?: string
  password?: string
  /** API key: the name of the header, query parameter or cookie, its value and its place ("header" when absent). */
  key?: string
  value?: string
  in?: string

  oauth2?: OAuth2Config
  /** The token in use. */
  oauth2Token?: OAuth2Token
  oauth2Tokens?: SavedOAuth2Token[]
}

export interface OAuth2Token {
  accessToken: string
  tokenType?: string
  refreshToken?: string
  /** Milliseconds since the epoch. */
  expiresAt?: number
  scope?: string
  [field: string]: unknown
}

export interface OAuth2Config {
  grantType?: 'pkce' | 'authorization_code' | 'implicit' | 'password' | 'client_credentials'
  callbackUrl?: string
  authUrl?: string
  tokenUrl?: string
  /** The token URL when empty. */
  refreshUrl?: string
  clientId?: string
  clientSecret?: string
  username?: string
  password?: string
  scope?: string
  tokenName?: string
  clientAuthentication?: 'body' | 'basic'
  useBrowser?: boolean
  autoRefresh?: boolean
  extraParameters?: OAuth2ExtraParameter[]
}

export interface OAuth2ExtraParameter {
  name: string
  value: string
  stage: 'authorize' | 'token' | 'refresh'
  in: 'body' | 'query' | 'header'
}

export interface SavedOAuth2Token extends OAuth2Token {
  id: string
  name: string
  /** As it stood when the token was obtained, its variables unresolved. */
  config: OAuth2Config
}
