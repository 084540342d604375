import { base64 } from '../../../base/base64'
import { requestError } from '../request-error'
import type { Translate } from '../translate'
import type { AuthConfig } from './auth-config'

/** Adds the credential to the headers or the query, in place. Fails for kinds that only the desktop can apply. */
export function applyBrowserAuth(
  auth: AuthConfig,
  headers: Record<string, string>,
  query: Record<string, string>,
  translate: Translate,
): void {
  const { type, token = '', username = '', password = '', key = '', value = '' } = auth
  switch (type) {
    case 'none':
      break
    case 'bearer':
      setHeader(headers, 'Authorization', `Bearer ${token}`)
      break
    case 'basic': {
      const credentials = new TextEncoder().encode(`${username}:${password}`)
      setHeader(headers, 'Authorization', `Basic ${base64(credentials)}`)
      break
    }
    case 'apikey':
      if (!key.trim()) throw requestError('invalid_request', translate('auth.enterApiKeyName'))
      if (auth.in === 'query') query[key] = value
      else if (auth.in === 'cookie')
        headers.Cookie = [headers.Cookie ?? [], `${key}=${value}`].flat().join('; ')
      else setHeader(headers, key, value)
      break
    default:
      throw requestError('desktop_required', translate('auth.desktopRequired'))
  }
}

/** In place of whatever stands there in other letter case. */
function setHeader(headers: Record<string, string>, name: string, value: string): void {
  for (const other of Object.keys(headers)) {
    if (other.toLowerCase() === name.toLowerCase()) delete headers[other]
  }
  headers[name] = value
}
