import { isSecretName, spokenName } from '../../base/secret-name'
import { holdsOnlyVariables, isPlaceholder } from './stand-in'

/**
 * What a program or a shell fills in: ${token}, ${ssm:/shop/${stage}/token}, {$this->token}, #{token}, $(read token),
 * $API_TOKEN, %s, {0}
 */
const filledIn =
  /\$\{(?:env|file|opt|param|self|ssm):[^{}]*(?:\}|\$\{[^{}]*(?:\}|$)|$)|\$?\{\{[^{}]*\}\}|\\?\$*\$\{(?![^{}]*:)[^{}]*(?:\}{1,2}|$)|\{\$[^{}]*\}|#\{[^{}]*\}|\$\([^()]*\)|(?<![\w$])\\?\$[A-Z][A-Z\d_]+(?![a-z])|%[sdv](?!\w)|%[a-z][\w.:()]*%|\{(?!noop)\w*\}/g

const openForms = new RegExp(
  [
    // A version, or where a package comes from
    '@dev|[\\^~<>=v]{0,2}\\d+(?:\\.[\\dx*]+)+(?:-[\\w.]+)?|[\\^~]\\d{1,3}|\\*|(?:workspace|npm|file):.*',
    // An address, a file or a package
    'https?://[^\\s@?]*',
    '[\\w-]+/|(?:[~.]{0,2}|[a-z-]+(?:\\.[a-z]+)+)(?:/[a-z_.%-]*\\d?[a-z_.%-]*){1,12}',
    // The name of a text: "login.forgot-password"
    '(?:(?:[a-z]+\\d?[-_])*[a-z]+\\d?)?(?:\\.(?:[a-z]+\\d?[-_])*[a-z]+\\d?)+',
    // What a form or a table demands: "required|string"
    '(?:[a-z_]+(?::[\\w,]+)?\\|{1,2})+[a-z_]+(?::[\\w,]*)?',
    'auto|bool(?:ean)?|encrypted|function|hashed|hidden|inherit|nullable|object|readonly|required|text|undefined|write|yes|no',
    // How somebody signs in, and how a text is written or made unreadable
    '[Bb]asic|[Bb]earer|BEARER|oauth2|ascii|base64|(?:argon|bcrypt|pbkdf|scrypt)\\w*|hex|(?:[Aa][Ee][Ss]|md|MD|sha|SHA|utf|UTF)-?\\d{1,3}(?:[-/]\\w+)*',
    // The next option of a command, or where it finds a secret
    '--?[a-z][a-z-]+|id=.*',
    // What nobody would keep secret
    '[a-z]{2}|bar|baz|dummy|DUMMY|fake|foo|nil|test|users|[Vv]alue|(?:NOT|not)[-_ ][A-Za-z]+|not[A-Z]\\w+|.*abcdefghijkl.*',
    // A template whose own quotes end the text, and a variable
    '\\$?\\{\\{(?: [^{}]*)?|\\$(?:\\d|[A-Za-z_]+)',
    // The beginning of what a program puts together: "Bearer "
    '.*\\s|[A-Za-z]+[_-]',
    // "A token is needed."
    '[A-Z]\\D*\\s\\D*\\s\\D*\\.',
    // A pattern
    '[([.^].*[\\])*+}$]',
  ]
    .map((form) => `^(?:${form})$`)
    .join('|'),
)

/** "user_token", "X-AUTH-TOKEN", "Root password" and "Enter your password" name a secret again. */
function namesSecret(value: string): boolean {
  const words = spokenName(value).split(' ')
  if (/\d/.test(value)) return false
  return words.length > 1
    ? isSecretName(value) || / keys?(?: |$)/.test(` ${words.join(' ')}`)
    : /^(?:cookie|password|secret|token)s?$/.test(words[0]!)
}

/** Whether a value under a secret name, or in the place of a secret, tells none. */
export function isOpen(value: string): boolean {
  if (value.length < 2 || holdsOnlyVariables(value) || isPlaceholder(value)) return true
  if (value.length > 500) return false
  const own = value.replace(filledIn, '')
  return (own !== value && !/\d/.test(own)) || openForms.test(value) || namesSecret(value)
}
