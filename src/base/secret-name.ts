import { disorder } from './disorder'
import { textOf } from './record'

// The one place that decides what a secret is.

/** Members of an API are named in the language of those who wrote it. */
const passwords = 'passwor[dt]|passphrase|kennwort|wachtwoord|contrase[nñ]a|senha|mot[_-]?de[_-]?passe'

const secretName = new RegExp(`${passwords}|secret(?!s[_-]?id$)|token|api[_-]?key|authorization|cookie`, 'i')

/** "Boarding pass" and "bypass" open other doors. */
const password =
  /pass ?(?:word|wd|phrase|code|hash)|ps?wd|(?:^|\b(?:admin|app|auth|become|db|default|ftp|key|ldap|login|mail|my|proxy|require|root|smtp|sql|ssh|store|sudo|user|vpn|wifi) ?)pass ?\d*$|\b(?:otp|pin|pw)(?: code)?$/

/** "dbPass" and "DB_PASS" are "db pass". */
export const spokenName = (name: string): string =>
  name
    .replace(/([a-z\d])([A-Z])/g, '$1 $2')
    .replace(/[^a-z\d]+/gi, ' ')
    .trim()
    .toLowerCase()

const choosesPassword = new RegExp(passwords, 'i')

/** Whether people choose it themselves, and take words. A "token" may be the name of a coin. */
export const isPasswordName = (name: string): boolean =>
  choosesPassword.test(name) || password.test(spokenName(name))

/** Whether what goes by this name is a secret, whatever else is said of it. */
export const isSecretName = (name: string): boolean =>
  secretName.test(name) || (/pass|ps?wd?|pin|otp/i.test(name) && password.test(spokenName(name)))

/** "key" names many things, but these open a door. */
const keyName =
  /(?:access|account|auth|client|consumer|encryption|jwt|master|private|service|session|shared|signing|subscription)[-_ .:]{0,2}key(?![\w-])|client[-_]key[-_]data$|(?:^|[-_. ])(?:jwt|credentials?|pat|salt|session|sid)$|sess(?:ion)?[-_ ]?id$/i

/** Whether a secret can go by this name at all. */
export const mayNameSecret = (name: string): boolean => isSecretName(name) || keyName.test(name)

const alwaysSecret = new RegExp(
  `${passwords}|secret|api[_-]?key|(?:encryption|jwt|master|private|signing)[-_ .:]{0,2}key|(?:authorization|cookies?)(?:[-_ ]?(?:code|header|value))?\\W*$`,
  'i',
)

/** "secret_type" and "cookieName" tell about a secret, not the secret itself, unless a machine has rolled them. */
const aboutSecret =
  /^(?:post )?(?:change|forgot|reset) (?:password|token)$| (?:type|name|url|uri|link|endpoint|status|policy|format|strength|length|count|header|prefix|field|label|title|message|placeholder|path|template|subject|size|minutes|seconds|ms|ttl|page|regex|service|model|class|directory|(?<=(?:key|password|secret|sess(?:ion)?|token) )id|(?:expires|changed|created|updated) (?:at|in|on))$/

/** "pageToken" opens no door. */
const harmlessToken = /(?:page|next|prev|previous|continuation|public key|sync|cursor) tokens?$/

/** "secret_scanning: enabled", "password_changed: 2026-01-01", "password: '#/components/schemas/Password'" */
const harmlessValue =
  /^(?:enabled|disabled|active|inactive|expired|not_set|none|null|undefined|required|optional|true|false|\d{4}-\d\d-\d\d(?:[T ][\d:.+Z-]*)?|#\/\S*)$/i

/** Letters and digits in no order that a person would choose. Cookies write some signs as "%3A". */
export const looksRandom = (value: unknown): boolean =>
  typeof value === 'string' && /^(?=.*\d)(?=.*[a-z])[\w+/=.~%-]{12,}$/i.test(value)

/**
 * Whether the value under this name is a secret. To be asked where it would be lost else: "token_type: bearer" has a
 * secret name, but tells nothing.
 */
export function isSecretValue(name: string, value: unknown): boolean {
  const text = textOf(value)
  if (!mayNameSecret(name) || harmlessValue.test(text)) return false
  const words = spokenName(name)
  if (aboutSecret.test(words)) return looksRandom(value) && disorder(text) > 0.3
  // "pass: 12" counts tests, and a board has a "pin: 13".
  if (/^\d{1,3}$/.test(text) && /^(?:pass|pin)$/.test(words)) return false
  if (alwaysSecret.test(name) || password.test(words)) return true
  // "prompt_tokens: 12" counts them.
  if (harmlessToken.test(words) || (/tokens$/.test(words) && /^\d{1,9}$/.test(text))) return false
  return / tokens$|token$/.test(words) || looksRandom(value)
}
