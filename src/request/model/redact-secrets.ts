import { isRecord } from '../../base/record'
import { publicText } from '../../openapi/credentials'

const removed = '[redacted]'
const longestText = 2000

const rules: [secret: RegExp, shown: string][] = [
  // "authorization": "…"
  [
    /((["'])(?:(?:proxy-)?authorization|(?:set-)?cookie)\2\s*:\s*)(["'])(?:\\.|(?!\3).)*\3/gi,
    `$1"${removed}"`,
  ],
  // scheme://user:password@host
  [/\b([a-z][a-z\d+.-]{1,20}:\/\/)[^\s/?#"]+@/gi, `$1${removed}@`],
  // ?token=…&
  [/([?&](?:api[_-]?key|(?:access_)?token|password|secret|key)=)[^&#\s]*/gi, `$1${removed}`],
  // Authorization: …
  [/((?:authorization|\b(?:set-)?cookie)\s*[:=]).*/gi, `$1 ${removed}`],
  // "password": "…", up to the end of the line when the text was cut
  [
    /((?:api[_-]?key|password|secret|token)["']?\s*[:=]\s*)(["'])(?:\\.|(?!\2).)*(?:\2|$)/gim,
    `$1$2${removed}$2`,
  ],
  // password=…
  [/((?:api[_-]?key|password|secret|token)["']?\s*[:=]\s*)(?!\[redacted\])[^"'\s,}]+/gi, `$1${removed}`],
  // Frames of a stack trace.
  [/(?:^|\n)[ \t]+at\s[^\n]*/g, ''],
]

/** A text fit to be shown, copied or handed to an assistant. */
export const redactSecrets = (text: string): string =>
  publicText(rules.reduce((left, [secret, shown]) => left.replace(secret, shown), text)).slice(0, longestText)

const secretKey = /authorization|cookie|password|passwd|secret|token|api[_-]?key/i

/** A copy without the members whose names promise a secret, at any depth. */
export function redactSecretKeys(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(redactSecretKeys)
  if (!isRecord(value)) return value
  return Object.fromEntries(
    Object.entries(value)
      .filter(([key]) => !secretKey.test(key))
      .map(([key, member]) => [key, redactSecretKeys(member)]),
  )
}
