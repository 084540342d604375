import { errorText } from '../../base/error-text'
import { i18n } from '../../locales/i18n'

/** What drivers write, and the text that says it to a person. */
const knownFailures: [written: RegExp, key: string][] = [
  [/ETIMEDOUT|TIMEOUT/, 'timeout'],
  [/ECONNREFUSED/, 'refused'],
  [/ENOTFOUND|EAI_AGAIN/, 'host'],
  [/ER_ACCESS_DENIED|ACCESS DENIED|LOGIN FAILED|ORA-01017/, 'auth'],
  [/ER_BAD_DB_ERROR|UNKNOWN DATABASE|CANNOT OPEN DATABASE|ORA-01219|ORA-12514/, 'unavailable'],
  [/ENCRYPTION|CERTIFICATE|TLS/, 'tls'],
]

/** A column named 'session_timeout' tells nothing about the connection. */
const quotedNames = /(?<!\w)(['"`])[^\n]*?\1/g

/** What a failure of a database, its driver or the host says to the user. */
export function databaseErrorMessage(error: unknown): string {
  const text = errorText(error ?? '')
  const missingTable = /\btable\s+'([^']+)'\s+doesn't exist\b/i.exec(text)?.[1]
  if (missingTable) return i18n.t('database.live.noTableYet', { name: missingTable })
  const words = text.replace(quotedNames, '').toUpperCase()
  const failure = knownFailures.find(([written]) => written.test(words))
  if (failure) return i18n.t(`databaseErrors.${failure[1]}`, { detail: text })
  return text || i18n.t('databaseErrors.failed')
}
