import { isSecretName } from '../../base/secret-name'
import { tryJson } from '../../base/try-json'
import { letsIn } from '../../openapi/secrets/credentials'
import { removed } from '../../openapi/secrets/stand-in'
import { publicMarkup, publicText } from '../../openapi/secrets/text'
import { publicExample } from '../../openapi/secrets/value'
import { withoutSecrets } from '../../openapi/secrets/without-secrets'

const longestBody = 10_000

/** A request's path and query, the values of secrets removed. Some servers have their sessions in the path. */
export const recordedPath = (url: string): string =>
  publicText(
    url
      .replace(/([?&])([^=?&#]{1,200})=([^&#]*)/g, withoutSecret)
      .replace(/(;)([^=;/?&#]{1,200})=([^;/?&#]*)/g, withoutSecret),
  )

const withoutSecret = (whole: string, sign: string, name: string, value: string): string =>
  isSecretName(decoded(name)) || letsIn(decoded(name), decoded(value)) ? `${sign}${name}=${removed}` : whole

/** A request's body, the values of secrets removed. Of what is no text only the size. */
export function recordedBody(bytes: Buffer, contentType = ''): string {
  if (bytes.length === 0) return ''
  const text = bytes.toString('utf8')
  if (text.includes('\0') || text.includes('\ufffd')) return `(${bytes.length} bytes)`
  return publicBody(text, contentType).slice(0, longestBody)
}

function publicBody(text: string, contentType: string): string {
  const json = tryJson(text)
  // A token may also be what a member is called.
  if (json !== undefined) return publicText(JSON.stringify(publicExample(json, () => removed)))
  if (/x-www-form-urlencoded/i.test(contentType)) return recordedPath(`?${text}`).slice(1)
  const parts = text.replace(
    /(\bname="([^"]{0,200})"[\s\S]{0,2000}?\r?\n\r?\n)([\s\S]*?)(?=\r?\n--|$)/g,
    (whole, head: string, name: string) => (isSecretName(name) ? head + removed : whole),
  )
  return withoutSecrets(publicMarkup(parts))
}

function decoded(text: string): string {
  try {
    return decodeURIComponent(text.replaceAll('+', ' '))
  } catch {
    return text
  }
}
