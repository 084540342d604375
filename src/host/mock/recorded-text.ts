import { isRecord } from '../../base/record'
import { isSecretName } from '../../base/secret-name'
import { setMember } from '../../openapi/document'
import { redactSecrets } from '../../request/model/redact-secrets'

const hidden = '[hidden]'
const longestBody = 10_000

/** A request's path and query, the values of secrets hidden. */
export const recordedPath = (url: string): string =>
  url.replace(/([?&])([^=&#]+)=[^&#]*/g, (whole, sign: string, name: string) =>
    isSecretName(decoded(name)) ? `${sign}${name}=${hidden}` : whole,
  )

/** A request's body, the values of secrets hidden. Of what is no text only the size. */
export function recordedBody(bytes: Buffer, contentType = ''): string {
  if (bytes.length === 0) return ''
  const text = bytes.toString('utf8')
  if (text.includes('\0') || text.includes('\ufffd')) return `(${bytes.length} bytes)`
  return withoutSecrets(text, contentType).slice(0, longestBody)
}

function withoutSecrets(text: string, contentType: string): string {
  try {
    return JSON.stringify(withHiddenMembers(JSON.parse(text)))
  } catch {
    // No JSON, or one that was cut off: then any of the rules below may hold.
  }
  if (/x-www-form-urlencoded/i.test(contentType)) return recordedPath(`?${text}`).slice(1)
  const parts = text.replace(
    /(\bname="([^"]*)"[\s\S]*?\r?\n\r?\n)([\s\S]*?)(?=\r?\n--|$)/g,
    (whole, head: string, name: string) => (isSecretName(name) ? head + hidden : whole),
  )
  const elements = parts.replace(/<([\w.:-]+)([^<>]*)>[^<]*/g, (whole, name: string, rest: string) =>
    isSecretName(name) ? `<${name}${rest}>${hidden}` : whole,
  )
  return redactSecrets(elements)
}

function withHiddenMembers(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(withHiddenMembers)
  if (!isRecord(value)) return value
  const copy = {}
  for (const [name, member] of Object.entries(value)) {
    setMember(copy, name, isSecretName(name) ? hidden : withHiddenMembers(member))
  }
  return copy
}

function decoded(text: string): string {
  try {
    return decodeURIComponent(text.replaceAll('+', ' '))
  } catch {
    return text
  }
}
