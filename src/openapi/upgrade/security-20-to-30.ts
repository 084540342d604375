/*
 * Rewrites one 2.0 security scheme for 3.0: `basic` becomes an `http` scheme, the single flow of
 * `oauth2` moves below `flows`, and other types come back as the same object.
 */
import { present } from '../../base/members'
import type { JsonObject } from '../../base/record'

/**
 * Keys are the 2.0 names, values the 3.0 ones.
 */
const flowNames: Record<string, string> = {
  implicit: 'implicit',
  password: 'password',
  application: 'clientCredentials',
  accessCode: 'authorizationCode',
}

export function upgradeSecurityScheme(scheme: JsonObject): JsonObject {
  switch (scheme.type) {
    case 'basic':
      return { ...scheme, type: 'http', scheme: 'basic' }
    case 'oauth2': {
      const { flow, authorizationUrl, tokenUrl, scopes = {}, ...rest } = scheme
      return {
        ...rest,
        flows: { [flowNames[String(flow)]!]: present({ authorizationUrl, tokenUrl, scopes }) },
      }
    }
    default:
      return scheme
  }
}
