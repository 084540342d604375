import { isRecord } from '../../base/record'
import { isSecretName, isSecretValue } from '../../base/secret-name'
import { removed } from '../../openapi/secrets/stand-in'
import { publicValue } from '../../openapi/secrets/value'
import { withoutSecrets } from '../../openapi/secrets/without-secrets'

const longestText = 2000

/** Errors are short and say little, so here a word too many may go. */
const rules: [secret: RegExp, shown: string][] = [
  // Authorization: …
  [/((?:authorization|\b(?:set-)?cookie)\s*[:=]).*/gi, `$1 ${removed}`],
  [/([?&]key=)[^&#\s]*/gi, `$1${removed}`],
  // Frames of a stack trace.
  [/(?:^|\n)[ \t]+at\s[^\n]*/g, ''],
]

/** The text of an error, fit to be shown, copied or handed to an assistant. */
export const redactSecrets = (text: string): string =>
  withoutSecrets(rules.reduce((left, [secret, shown]) => left.replace(secret, shown), text))
    .replace(
      /(?<![\w.-])([\w.-]{1,80})(\s{0,9}[:=]\s{0,9})([^"'\s,}[]+)/g,
      (all, name: string, sign: string) => (isSecretName(name) ? name + sign + removed : all),
    )
    .slice(0, longestText)

/** A copy without the members that hold secrets, at any depth. */
export const redactSecretKeys = (value: unknown): unknown => publicValue(withoutSecretMembers(value))

function withoutSecretMembers(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(withoutSecretMembers)
  if (!isRecord(value)) return value
  return Object.fromEntries(
    Object.entries(value)
      .filter(([key, member]) => !isSecretName(key) || !isSecretValue(key, member))
      .map(([key, member]) => [key, withoutSecretMembers(member)]),
  )
}
