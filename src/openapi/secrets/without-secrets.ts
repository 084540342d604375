import { isSecretValue, looksRandom, mayNameSecret } from '../../base/secret-name'
import { asRemoved, holdsOnlyVariables, removed } from './stand-in'
import { publicElements, publicText, publicUrl } from './text'

/**
 * Any text on its way to somebody else's machine, such as a question to a model: prose, programs, documents and answers
 * of servers, mixed and cut anywhere. Words and declarations stay, as in "token: String" or "Password: required".
 *
 * @param known values that are secret whatever they look like
 */
export const withoutSecrets = (text: string, known: Iterable<string> = []): string =>
  publicText(
    publicUrl(
      withoutNamed(
        publicElements(withoutKnown(text, known))
          .replace(userInfo, `$1${removed}@`)
          .replace(userOption, (all, before: string, name: string, value: string) =>
            isOpen(value) || value === name || /^\d+$/.test(value) ? all : `${before}${name}:${removed}`,
          )
          .replace(userPair, `$1${removed}`)
          .replace(headerLine, (all, name: string, value: string) =>
            isOpen(value.trim()) ? all : name + removed,
          ),
      ),
    ),
  )

/** scheme://user:password@host, scheme://token@host */
const userInfo = /\b([a-z][a-z\d+.-]{1,20}:\/\/)[^\s/?#@"'`<>\\]+@/gi

/** How commands take a name with its password. Others take "-u 1000:1000" or "--user node:node" for users and groups. */
const userOption =
  /((?<!\S)(?:(?<=\b(?:curl|https?) )-[au] ?|-[a-zA-Z]{0,5}u |--(?:auth|(?:proxy-)?user)[ =])\\?["']?)([^\s:"'`\\]{1,80}):((?<=["'][^\s:"'`]{1,80}:)[^"'`\\\n]+|[^\s"'`\\]+)/g

/** auth=("name", "password"), HTTPBasicAuth("name", "password") */
const userPair =
  /((?:\bauth ?= ?|[Bb]asic_?[Aa]uth\w{0,12})\(\s?\\?["'][^"'\\\n]{0,80}\\?["'],\s?\\?["'])[^"'\\\n]+/g

/** Up to the quote that ends it in a command or a program. "Authorization: Bearer tokens are needed" has no value. */
const headerLine =
  /(?<![\w-])((?:(?:proxy-)?authorization|(?:set-)?cookie)\s{0,9}:[ \t]*(?:(?:api-?key|basic|bearer|digest|key|oauth|ssws|token) +)?)((?=[^\s"'`\\]{0,300}[\d=])[^"'`\\\n]+)/gi

const isOpen = (value: string): boolean => holdsOnlyVariables(value) || asRemoved('', value) === value

/** What stands between a name and its value. Within a JSON text, quotes are escaped. */
const signs = [
  // "name" => "value"
  /\\{0,3}["']\s{0,9}=>\s{0,9}/,
  /\\{0,3}["'`]?\]?\s{0,9}(?::=|[=:])\s{0,9}(?:\[\s{0,40})?/,
  // headers.set("name", "value")
  /\\{0,3}["']\s{0,9},\s{0,9}(?<=(?:[Ss]et|[Aa]dd|[Aa]ppend|[Pp]ut|[Hh]eader)\w{0,20}\(\s{0,9}\\{0,3}["'][\w.-]{1,80}\\{0,3}["']\s{0,9},\s{0,9})/,
  // setName("value")
  /\(\s{0,9}(?<=\b(?:[Ss]et|[Ww]ith)[A-Z]\w{0,40}\(\s{0,9})(?=\\{0,3}["'])/,
  // { "name": "…", "value": "…" }
  /\\{0,3}["']\s{0,9},\s{0,40}\\{0,3}["']?value\\{0,3}["']?\s{0,9}:\s{0,9}/,
  // --name value
  /(?<=\s--[\w-]{1,80})[ \t]+/,
]
const beforeValue = new RegExp(
  `(?<![\\w.-])([\\w.-]{1,80})(${signs.map(({ source }) => source).join('|')})`,
  'g',
)

/** The first line of `["const secret =", "  read()"]` ends where a value could begin. */
const isBetweenTexts = /^[\s,:[\]{}]+$/

function withoutNamed(text: string): string {
  let open = ''
  let from = 0
  for (const { index, 0: before, 1: name, 2: sign } of text.matchAll(beforeValue)) {
    if (index < from || !mayNameSecret(name!)) continue
    const start = index + before.length
    const value = quotedAt(text, start) ?? bareAt(text, start, sign!)
    if (!value || isBetweenTexts.test(value.text)) continue
    if (!isSecretValue(name!, value.text) || isOpen(value.text)) continue
    open += text.slice(from, value.at) + removed
    from = value.at + value.text.length
  }
  return open + text.slice(from)
}

interface FoundValue {
  at: number
  text: string
}

/** Up to the same quote, or to the end of a line that was cut off. */
function quotedAt(text: string, start: number): FoundValue | undefined {
  const quote = /^\\{0,3}["'`]/.exec(text.slice(start, start + 4))?.[0]
  if (!quote) return undefined
  const at = start + quote.length
  const ends = /\\*["'`]|\n|$/g
  ends.lastIndex = at
  let end = ends.exec(text)!
  while (end[0] !== quote && end[0] !== '\n' && end[0]) end = ends.exec(text)!
  return { at, text: text.slice(at, end.index) }
}

/**
 * In a program "password = user.password" and "token: String" tell nothing, while "DB_PASS=swordfish" comes from a file
 * or a command.
 */
function bareAt(text: string, at: number, sign: string): FoundValue | undefined {
  if (/[\n[]/.test(sign)) return undefined
  const value = matchAt(/(?:(?:basic|bearer|token) )?[^\s"'`&<>,;(){}[\]\\]{1,1000}/iy, text, at)
  const end = at + value.length
  if (!value || text[end] === '(') return undefined
  const isMember = /^[a-z_$][\w$]*(?:\??\.[a-z_$][\w$]*)+$/i.test(value) && !looksRandom(value)
  const isTold = sign === '=' || (/\d/.test(value) && value.length >= 6)
  // Whatever is longer is searched to its end only once.
  return isTold && !isMember
    ? { at, text: value + matchAt(/[^\s"'`&<>,;(){}[\]\\]*/y, text, end) }
    : undefined
}

function matchAt(pattern: RegExp, text: string, at: number): string {
  pattern.lastIndex = at
  return pattern.exec(text)?.[0] ?? ''
}

/** These have other meanings before they are somebody's password, and the text would miss them. */
const common =
  /^(?:.{0,3}|admin|default|demo|example|false|guest|null|password|root|secret|string|test|token|true|user)$/i

function withoutKnown(text: string, known: Iterable<string>): string {
  const forms = [...known]
    .filter((value) => !common.test(value))
    .flatMap((value) => [value, JSON.stringify(value).slice(1, -1), encodeURIComponent(value)])
  // The longest first: one secret may be part of another.
  return [...new Set(forms)]
    .sort((a, b) => b.length - a.length)
    .reduce((left, secret) => {
      const isWord = secret.length < 8 || /^[a-z]+$/i.test(secret)
      return left.replaceAll(secret, (all, at: number) =>
        isWord && /\w/.test(`${left[at - 1] ?? ''}${left[at + secret.length] ?? ''}`) ? all : removed,
      )
    }, text)
}
