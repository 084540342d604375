import { requestError } from '../request-error'
import type { Translate } from '../translate'
import { explainConnectionError } from '../troubleshoot'
import type { AuthConfig, OAuth2Config } from './auth-config'

const defaults = {
  grantType: 'pkce',
  // Port 0: any that is free.
  callbackUrl: 'http://127.0.0.1:0/oauth/callback',
  autoRefresh: true,
  clientAuthentication: 'body',
} satisfies OAuth2Config

type EffectiveConfig = OAuth2Config & Required<Pick<OAuth2Config, keyof typeof defaults>>

export const effectiveOAuth2Config = ({ oauth2 }: AuthConfig): EffectiveConfig => ({ ...defaults, ...oauth2 })

const endpoints = ['authUrl', 'tokenUrl', 'refreshUrl'] as const

/** A document may name its endpoints as seen from its server: "token". */
export function withWholeEndpoints(config: OAuth2Config, baseUrl = ''): OAuth2Config {
  const base = `${baseUrl.split(/[?#]/, 1)[0]!.replace(/\/$/, '')}/`
  const whole = endpoints.flatMap((name) => {
    const text = config[name]?.trim()
    // "login.example.com/token" lacks its scheme.
    const isRelative = text && !URL.canParse(text) && !/^[\w-]+(?:\.[\w-]+)+[/:]/.test(text)
    return isRelative && URL.canParse(text, base) ? [[name, new URL(text, base).href]] : []
  })
  return { ...config, ...Object.fromEntries(whole) }
}

type TextField =
  | 'tokenName'
  | 'callbackUrl'
  | 'authUrl'
  | 'tokenUrl'
  | 'refreshUrl'
  | 'clientId'
  | 'clientSecret'
  | 'username'
  | 'password'
  | 'scope'

/** Whether a person signs in with the server itself. */
const isInteractive = ({ grantType }: OAuth2Config): boolean =>
  grantType === 'pkce' || grantType === 'authorization_code' || grantType === 'implicit'

/** What a grant asks for, in the order of the form. */
export function oauth2Fields(config: OAuth2Config): TextField[] {
  const hasTokenEndpoint = config.grantType !== 'implicit'
  return [
    'tokenName',
    ...(isInteractive(config) ? (['callbackUrl', 'authUrl'] as const) : []),
    ...(hasTokenEndpoint ? (['tokenUrl', 'refreshUrl'] as const) : []),
    'clientId',
    ...(hasTokenEndpoint ? (['clientSecret'] as const) : []),
    ...(config.grantType === 'password' ? (['username', 'password'] as const) : []),
    'scope',
  ]
}

export const oauth2FieldKey = (field: TextField): string => `auth.oauth2.${field}`
export const isSecretOAuth2Field = (field: TextField): boolean =>
  field === 'clientSecret' || field === 'password'

/** Fails with what is missing. `config` has its variables filled in. */
export function checkOAuth2Config(config: OAuth2Config, isRefresh: boolean, translate: Translate): void {
  const needText = (field: TextField) => {
    const text = config[field]?.trim()
    if (text) return text
    throw requestError(
      'invalid_request',
      translate('auth.oauth2.fieldRequired', { field: translate(oauth2FieldKey(field)) }),
    )
  }
  const needEndpoint = (field: TextField) => {
    const text = needText(field)
    const url = URL.canParse(text) ? new URL(text) : undefined
    if (url && /^https?:$/.test(url.protocol) && !url.username && !url.password) return
    throw requestError(
      'invalid_request',
      translate('auth.oauth2.invalidEndpoint', { field: translate(oauth2FieldKey(field)) }),
    )
  }

  if (isRefresh) {
    needEndpoint(config.refreshUrl?.trim() ? 'refreshUrl' : 'tokenUrl')
    return
  }
  if (isInteractive(config)) {
    needEndpoint('authUrl')
    needEndpoint('callbackUrl')
  }
  if (config.grantType !== 'implicit') needEndpoint('tokenUrl')
  // Who signs in with a password needs no client of their own.
  needText(config.grantType === 'password' ? 'username' : 'clientId')
}

/** What a failed flow tells the user; nothing when the user ended it. */
export function oauth2FailureText(
  message: string,
  { grantType }: OAuth2Config,
  isRefresh: boolean,
  translate: Translate,
): string | undefined {
  const [, channel, rest = message] =
    /^Error invoking remote method '(oauth2:(?:authorize|refresh))': (?:Error: )?(.*)$/s.exec(message) ?? []
  if (rest === 'Authorization cancelled.' && channel !== 'oauth2:refresh') return undefined
  switch (/^(?:Token request failed: )?(invalid_(?:grant|client|scope))$/.exec(rest)?.[1]) {
    case 'invalid_grant':
      return translate(
        grantType === 'password' && !isRefresh ? 'auth.oauth2.passwordRejected' : 'auth.oauth2.grantRejected',
      )
    case 'invalid_client':
      return translate('auth.oauth2.clientRejected')
    case 'invalid_scope':
      return translate('auth.oauth2.scopeRejected')
  }
  return explainConnectionError(rest, translate)
}
