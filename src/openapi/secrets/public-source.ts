import { isRandom, withoutKeys } from './made-up'
import { isOpen } from './open-value'
import { withoutSaidPasswords } from './said-passwords'
import { isSecretFile } from './secret-file'
import { asGivenInCode, isPlaceholder } from './stand-in'
import { publicText } from './text'
import { withoutNamed, withoutSecrets } from './without-secrets'
import { wordsOfCode } from './words-of-code'

/** In these a value is written as it is; in a program it would be the name of something else. */
const settings = /\.(?:cfg|cnf|conf|env|ini|properties|toml|ya?ml)(?:\.\w+)?$|(?:^|\/)\.env\b/i

/** Variables of a Makefile. The rest of it are commands. */
const variables = /(?<=^|\n)[\w-]+[ \t]*[?:+]?=[^\n]*/g

const documentation = /\.(?:adoc|asciidoc|mdx?|rst)$/i

/** In these, "password" is what people read above a field. */
const translations =
  /(?:^|\/)(?:i18n|l10n|lang|languages?|locales?|translations?)\/(?:[\w.-]+\/)*[\w.-]+\.(?:json5?|php|properties|ya?ml)$|(?:^|\/)messages[\w.-]*\.(?:json|properties|ya?ml)$|\.(?:arb|po|pot|resx|strings|xliff?)$/i

/** The member "key" of a section that is about signing in. Keys that sign have to be long, and are words as often as not. */
const keyWithin = (section: (name: string) => string): RegExp =>
  new RegExp(
    `(${section('[\\w-]{0,20}(?:auth|bearer|hmac|jwt|signing|token)[\\w-]{0,20}')}["']?key["']?[ \\t]*[:=][ \\t]*["']?)` +
      `(\\w[^"'\\n]{15,})`,
    'gim',
  )
const signingKeys = [
  // "Jwt": { "Key": "…" }, on one line or several
  keyWithin(
    (name) =>
      `^([ \\t]*)["']?${name}["']?[ \\t]*[:=][ \\t]*` +
      `(?:\\{[^{}\\n]{0,200}?[\\s,{]|\\{?[ \\t\\r]*\\n(?:\\2[ \\t][^\\n]{0,300}\\n){0,9}?\\2[ \\t]+)`,
  ),
  // [jwt] key=…
  keyWithin((name) => `^\\[${name}\\][ \\t\\r]*\\n(?:[^[\\n]{0,300}\\n){0,9}?[ \\t]*`),
]

/** A whole key in one line, such as a certificate's; a picture may be as long. */
const longRun = /(?<![\w+./-]|;base64,)[A-Za-z\d+/_-]{119,}={0,2}/g
const withoutLongKey = (run: string) => (isRandom(run.slice(0, 118)) ? asGivenInCode(run) : run)

/** `[users]` and below it `admin = Tuesday, staff`: who signs in, and by which password. */
const users = /^\[(?:admins|users)\][^[]*/gim
const user = /^([ \t]*[\w.@-]+[ \t]*=[ \t]*)([^\s,#]+)/gm
const withoutPasswordsOf = (source: string): string =>
  source.replace(users, (all) =>
    all.replace(user, (one, before: string, password: string) =>
      isOpen(password) ? one : before + asGivenInCode(password),
    ),
  )

function withoutSigningKeys(source: string, isSettings: boolean): string {
  const hide = (all: string, before: string) => {
    const key = all.slice(before.length)
    const isText = isSettings || /["']$/.test(before)
    return isText && !isPlaceholder(key) ? before + asGivenInCode(key) : all
  }
  return signingKeys.reduce((text, key) => text.replace(key, hide), source)
}

/**
 * Source code as others may read it. Each line keeps its number, and a committed secret says that it is one: by its name
 * and place, or since nobody could remember it.
 */
export function publicSource(source: string, path = ''): string {
  if (isSecretFile(path)) return source.replace(/\S[^\n]*/g, (line) => asGivenInCode(line))
  if (translations.test(path)) return withoutKeys(publicText(source, asGivenInCode), asGivenInCode)
  if (/(?:^|\/)makefile$|\.mk$/i.test(path))
    source = source.replace(variables, (line) => withoutNamed(line, asGivenInCode, true))
  const isSettings = settings.test(path)
  const named = isSettings
    ? withoutPasswordsOf(withoutNamed(source, asGivenInCode, true))
    : withoutSaidPasswords(source, asGivenInCode, documentation.test(path))
  const open = withoutSecrets(withoutSigningKeys(named, isSettings), [], asGivenInCode)
  let words: Set<string> | undefined
  return withoutKeys(open.replace(longRun, withoutLongKey), (key) => {
    words ??= isSettings || /\.json$/i.test(path) ? new Set() : wordsOfCode(open)
    return words.has(key) ? key : asGivenInCode(key)
  })
}
