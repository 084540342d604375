import { errorText } from '../../base/error-text'
import { statementSeconds } from './drivers/driver'

/**
 * What a driver says when it fails, with its code. The page knows the common failures by their words, so those get
 * them that a driver calls otherwise.
 */
export function failureText(error: unknown): string {
  const { code } = error as { code?: unknown }
  const message = fullText(error)
  const text = code && !message.includes(String(code)) ? `${code}: ${message}` : message
  for (const [pattern, wording] of wordings) {
    const match = pattern.exec(text)
    if (match) return wording(text, match)
  }
  return text
}

/** With what lies beneath: a host with several addresses fails at each, and only there it says why. */
function fullText(error: unknown): string {
  const { cause, errors = [] } = error as { cause?: unknown; errors?: unknown[] }
  const text = errorText(error)
  const beneath = (cause ? [cause] : errors).map(fullText).filter((reason) => !text.includes(reason))
  return [text, ...beneath].filter(Boolean).join(': ')
}

const tooLong = () => `The statement took longer than ${statementSeconds} seconds and was stopped.`

const wordings: [RegExp, (text: string, match: RegExpExecArray) => string][] = [
  // MySQL and MariaDB say so of a database that is not there, too, when its user may not see all.
  [
    /^ER_DBACCESS_DENIED_ERROR.* to database (.*)/,
    (_, [, name]) => `Unknown database ${name}, or no right to use it.`,
  ],
  [/ER_QUERY_TIMEOUT|max_statement_time|maximum statement execution time|ECANCEL|NJS-123/, tooLong],
  [/E(?:HOST|NET)UNREACH/, (text) => `No way leads to this host. Check the hostname and network. (${text})`],
  [/NJS-510/, (text) => `ETIMEDOUT: ${text}`],
  [/NJS-530/, (text) => `ENOTFOUND: ${text}`],
  [/NJS-51[89]/, (text) => `ORA-12514: ${text}`],
  [/^(?!.*(?:TLS|certificate)).*(?:HANDSHAKE_(?:NO_)?SSL|SSL routines)/is, (text) => `TLS: ${text}`],
]
