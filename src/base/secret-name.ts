import { textOf } from './record'

const secretName = /password|passphrase|secret|token|api[_-]?key|authorization|cookie/i

/** Whether what goes by this name is a secret, whatever else is said of it. */
export const isSecretName = (name: string): boolean => secretName.test(name)

/** "key" names many things, but these open a door. */
const keyName =
  /(?:access|account|client|consumer|encryption|master|private|service|session|shared|signing|subscription)[-_ ]?key(?![\w-])/i

/** Whether a secret can go by this name at all. */
export const mayNameSecret = (name: string): boolean => isSecretName(name) || keyName.test(name)

const alwaysSecret =
  /password|passphrase|secret|api[_-]?key|authorization|cookie|(?:encryption|master|private|signing)[-_ ]?key/i

/** "secret_type" and "cookieName" tell about a secret, not the secret itself. */
const aboutSecret = / (?:type|name|url|uri|link|status|policy)$/

/** "pageToken" opens no door. */
const harmlessToken = /(?:page|next|prev|previous|continuation|sync|cursor) tokens?$/

/** "secret_scanning: enabled", "password_changed: 2026-01-01" */
const harmlessValue =
  /^(?:enabled|disabled|active|inactive|not_set|none|required|optional|true|false|\d{4}-\d\d-\d\d(?:[T ][\d:.+Z-]*)?)$/i

/** Letters and digits in no order that a person would choose. */
export const looksRandom = (value: unknown): boolean =>
  typeof value === 'string' && /^(?=.*\d)(?=.*[a-z])[\w+/=.~-]{12,}$/i.test(value)

/**
 * Whether the value under this name is a secret. To be asked where it would be lost else: "token_type: bearer" has a
 * secret name, but tells nothing.
 */
export function isSecretValue(name: string, value: unknown): boolean {
  const text = textOf(value)
  if (!mayNameSecret(name) || harmlessValue.test(text)) return false
  const words = name.replace(/([a-z\d])([A-Z])/g, '$1 $2').replace(/[^a-z\d]+/gi, ' ')
  const spoken = words.trim().toLowerCase()
  if (aboutSecret.test(spoken)) return looksRandom(value)
  if (alwaysSecret.test(name)) return true
  // "prompt_tokens: 12" counts them.
  if (harmlessToken.test(spoken) || (/tokens$/.test(spoken) && /^\d{1,9}$/.test(text))) return false
  return /tokens?$/.test(spoken) || looksRandom(value)
}
