import { recordOf, textOf } from '../../../base/record'
import type { SourceSignIn } from '../../../openapi/import/source-api'
import type { AuthConfig, AuthKind, OAuth2Config } from './auth-config'
import { AuthCapabilityTable, defaultAuthFor } from './capability-table'

const grants: Record<string, OAuth2Config['grantType']> = {
  authorization_code: 'authorization_code',
  authorization_code_with_pkce: 'pkce',
  implicit: 'implicit',
  password_credentials: 'password',
  client_credentials: 'client_credentials',
}

const isAuthKind = (type: string): type is AuthKind => AuthCapabilityTable.some((kind) => kind.type === type)

/** A sign-in as collections describe it. Most fields have the same names here. */
export function authFromCollection({ type, fields }: SourceSignIn): AuthConfig {
  const text = (name: string) => textOf(fields[name])
  switch (type) {
    case 'bearer':
      return { type, token: text('token') }
    case 'basic':
      return { type, username: text('username'), password: text('password') }
    case 'apikey':
      return {
        type,
        key: text('key') || 'Authorization',
        value: text('value'),
        in: text('in') === 'query' ? 'query' : 'header',
      }
    case 'oauth2':
      return {
        type,
        parameters: {
          addTokenTo: text('addTokenTo') || 'header',
          headerPrefix: text('headerPrefix').trim() || 'Bearer',
          ...(text('accessToken') && { accessToken: text('accessToken') }),
        },
        oauth2: {
          grantType: grants[text('grant_type')] ?? 'authorization_code',
          authUrl: text('authUrl'),
          tokenUrl: text('accessTokenUrl'),
          refreshUrl: text('refreshTokenUrl'),
          clientId: text('clientId'),
          clientSecret: text('clientSecret'),
          scope: text('scope'),
          username: text('username'),
          password: text('password'),
          clientAuthentication: text('client_authentication') === 'header' ? 'basic' : 'body',
        },
      }
  }
  const kind = type === 'awsv4' ? 'aws4' : type
  if (!isAuthKind(kind)) return { type: 'none' }
  const { parameters } = defaultAuthFor(kind)
  const given = Object.entries(recordOf(fields)).filter(([, value]) => value !== null && value !== '')
  return {
    type: kind,
    parameters: { ...parameters, ...(Object.fromEntries(given) as AuthConfig['parameters']) },
  }
}
