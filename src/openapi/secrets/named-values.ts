import { isSecretValue, mayNameSecret } from '../../base/secret-name'
import { isOpen } from './open-value'

// How documents, programs, settings and commands write a secret beside its name.

export interface NamedValue {
  at: number
  text: string
}

/** Every name of a secret holds one of these; to look for them is quicker than to judge each name. */
const wordInName =
  /pass|pwd|kennwort|wachtwoord|contrase|senha|mot[_-]?de|secret|token|key|authorization|cookie|jwt|credential|salt|sess|(?<![a-z])(?:otp|pat|pin|pw|sid)(?![a-z])/gi

const nameCharacter = /[\wñ.-]/i
const longestName = 80

/** Quotes within a JSON text are escaped. */
const quote = `\\\\{0,3}["'\`]`

interface Spelling {
  /** What stands between the name and its value. */
  after: RegExp
  /** What has to stand before the name. */
  before?: RegExp
  /** What the name has to look like. */
  name?: RegExp
  /** A value without quotes; where this is missing, only a literal counts. */
  bare?: RegExp
  /** No program can stand here, whose words tell nothing. */
  isTold?: boolean
}

const spelling = (after: string, more: Omit<Spelling, 'after'> = {}): Spelling => ({
  after: new RegExp(after, 'iy'),
  ...more,
})

/** Whatever is longer is only searched to its end once it is known to be a secret. */
const word = /(?:(?:basic|bearer|token) )?[^\s"'`&<>,;(){}[\]\\]{1,1000}/iy
const restOfWord = /[^\s"'`&<>,;(){}[\]\\]*/y
/** "<param name='token'>The token to use.</param>" is prose. */
const element = { bare: /[^<>\s]+(?=\s*<)/y, isTold: true }
const indented = /(?:[ \t]+[^\n]+(?:\n|$))+/y

/** "omit(user, 'password', 'email')" takes names only. */
const takesPair =
  /(?:set|add|append|put|with|header|define|env|get|fetch|default|property|variable|param|option|config)\w{0,20}\(\s{0,9}\\{0,3}["'`]$/i

const spellings: Spelling[] = [
  // name = "value", "name": "value", name := "value", ${NAME:-value}, headers["name"] = "value", "name": ["value"]
  spelling(`(?:${quote})?\\]?\\s{0,9}(?::=|[|+]=|:[-+]|[=:])(?!=)\\s{0,9}(?:\\[\\s{0,40})?`, {
    // But not: isNew ? "password" : "text"
    before: /(?<!\?\s{0,9}\\{0,3}["'`])$/,
    bare: word,
  }),
  // password == "value"
  spelling(`(?:${quote})?\\]?\\s{0,9}[!=]==?\\s{0,9}`, { name: /pass(?:word|phrase)?$/i }),
  // "name" => "value", :name => "value"
  spelling(`${quote}\\s{0,9}=>\\s{0,9}`),
  spelling('\\s{0,9}=>\\s{0,9}', { before: /(?<![:\w]):$/ }),
  // name: Type = "value"
  spelling("\\??\\s{0,9}:\\s{0,9}(?:&(?:'\\w{1,40} )?)?[a-z_][\\w.<>[\\]|? ]{0,60}=\\s{0,9}"),
  // process.env.NAME || "value", getenv("NAME") ?: "value"
  spelling(`(?:${quote})?[\\])]{0,2}\\s{1,9}(?:\\|\\||\\?\\?|\\?:|or\\b)=?\\s{0,9}`),
  // headers.set("name", "value"), define('NAME', 'value'), env.get("NAME", "value")
  spelling(`${quote}\\s{0,9},\\s{0,9}`, { before: takesPair }),
  // setName("value"), .password("value")
  spelling('\\(\\s{0,9}', {
    name: /(?:^|[._])(?:set|with)(?!_?cookie)_?\w+$|^\.(?!cookie|require)\w+$|\.equals(?:ignorecase)?$/i,
  }),
  // { "name": "…", "value": "…" }, <add key="…" value="…"/>
  spelling(`${quote}(?:\\s{0,9},\\s{0,40}|\\s{1,40})(?:${quote})?value(?:${quote})?\\s{0,9}[:=]\\s{0,9}`),
  // - name: …
  //   value: …
  spelling(`(?:${quote})?[ \\t]*\\n\\s{1,40}value:[ \\t]{0,9}`, {
    before: /\bname:\s{0,9}["']?$/,
    bare: word,
    isTold: true,
  }),
  // variable "…" { default = "…" }
  spelling(`${quote}\\s{0,9}\\{[^{}]{0,200}\\bdefault\\s{0,9}=\\s{0,9}`),
  // <entry key="…">value</entry>, <key>…</key><string>value</string>
  spelling(`${quote}\\s{0,9}>`, { before: /\b(?:key|name)\s{0,9}=\s{0,9}\\{0,3}["']$/i, ...element }),
  spelling('</key>\\s{0,40}<string>', { before: /<key>$/, ...element }),
  // --name value
  spelling('[ \\t]+', {
    name: /^--/,
    bare: /[^\s"'`;|&]+(?=\s*(?:$|[\n;|&\\]|-))|(?=\S*\d)[^\s"'`;|&]{4,}/y,
    isTold: true,
  }),
  // ENV NAME value, #define NAME "value", machine … login … password value
  spelling('[ \\t]+', {
    before: /(?:^ENV |\nENV |\bsetx |#define |\bmachine \S{1,200} login \S{1,80} )$/,
    bare: word,
    isTold: true,
  }),
  // ALTER USER … PASSWORD '…'
  spelling("\\s{0,9}\\(?\\s{0,9}(?=')", {
    name: /^password$/i,
    before: /\b(?:alter|create|set)\b[^\n;]{0,100}[\s=]$/i,
  }),
  // name: |
  //   value
  spelling(':\\s{0,9}[|>][-+\\d]{0,2}[ \\t]*\\n', { bare: indented, isTold: true }),
]

const longestBefore = 120

/** What a program calls a cookie is its name more often than its value. */
const namesCookie = /cookie$/i

/** Those that are secret, in their order. */
export function* namedValues(text: string): Generator<NamedValue & { name: string }> {
  let from = 0
  const words = new RegExp(wordInName)
  for (let found = words.exec(text); found; found = words.exec(text)) {
    const { start, end } = nameAround(text, found.index, words.lastIndex)
    words.lastIndex = Math.max(words.lastIndex, end)
    if (start < from || end - start > longestName) continue
    const name = text.slice(start, end)
    if (!mayNameSecret(name)) continue
    const value = valueAfter(text, start, end)
    if (!value || isOpen(value.text) || !isSecretValue(name, value.text)) continue
    if (namesCookie.test(name) && !/[=\d]/.test(value.text)) continue
    from = value.at + value.text.length
    restOfWord.lastIndex = from
    const rest = value.text.length >= 1000 ? restOfWord.exec(text)![0] : ''
    from += rest.length
    yield { name: name.replace(/^\W+/, ''), at: value.at, text: value.text + rest }
    words.lastIndex = Math.max(words.lastIndex, from)
  }
}

function nameAround(text: string, from: number, to: number): { start: number; end: number } {
  let start = from
  let end = to
  while (start > 0 && to - start <= longestName && nameCharacter.test(text[start - 1]!)) start--
  while (end < text.length && end - from <= longestName && nameCharacter.test(text[end]!)) end++
  return { start, end }
}

function valueAfter(text: string, start: number, end: number): NamedValue | undefined {
  let before: string | undefined
  const name = text.slice(start, end)
  for (const { after, before: condition, name: form, bare, isTold } of spellings) {
    if (form && !form.test(name)) continue
    after.lastIndex = end
    const sign = after.exec(text)?.[0]
    if (!sign) continue
    if (condition) {
      before ??= text.slice(Math.max(0, start - longestBefore), start)
      if (!condition.test(before)) continue
    }
    const at = end + sign.length
    const literal = literalAt(text, at)
    if (literal) return sign.trimEnd().endsWith('[') && isOneOfNames(literal, text) ? undefined : literal
    const value = bare && bareAt(text, at, bare)
    if (value && (isTold || isToldBy(sign, value, text))) return value
  }
  return undefined
}

/** Programs mark texts as raw, formatted or binary. */
const opening = /[a-z@$]{0,2}(\\{0,3}(?:"""|'''|["'`]))/iy

/** Up to the same quote, or to the end of a line that was cut off. */
function literalAt(text: string, start: number): NamedValue | undefined {
  opening.lastIndex = start
  const [whole, quote] = opening.exec(text) ?? []
  if (!whole || !quote) return undefined
  const at = start + whole.length
  const ends = /\\*(?:"""|'''|["'`])|\n|$/g
  ends.lastIndex = at
  let end = ends.exec(text)!
  while (end[0] !== quote && end[0] !== '\n' && end[0]) end = ends.exec(text)!
  const value = text.slice(at, end.index)
  return isBetweenTexts(value) ? undefined : { at, text: value }
}

/** The name was the end of a text, and this is the code that follows it: `'No token: ', { cause }`. */
const isBetweenTexts = (value: string): boolean =>
  /^(?:[\s,:[\]{}]*$|\s*[,;)}\]](?:[\s,;)}\]]|$)|\s+[^\s\w])/.test(value)

/** "secret": ["user", "home_folder"] names what is one. */
const isOneOfNames = ({ at, text: value }: NamedValue, text: string): boolean =>
  /^[a-z]+(?:[-_ ][a-z]+)*$/i.test(value) &&
  /^\\*["'`]\s*,/.test(text.slice(at + value.length, at + value.length + 40))

function bareAt(text: string, start: number, form: RegExp): NamedValue | undefined {
  form.lastIndex = start
  const value = form.exec(text)?.[0] ?? ''
  const at = start + value.search(/\S/)
  return at < start ? undefined : { at, text: value.trim() }
}

/**
 * In a program "password = user.password" and "token: String" tell nothing, while "DB_PASS=swordfish" comes from a file
 * or a command.
 */
function isToldBy(sign: string, { at, text: value }: NamedValue, text: string): boolean {
  if (/[\n[]/.test(sign) || text[at + value.length] === '(') return false
  const isMember = /^[a-z_$]{1,40}\d?[a-z_$]{0,40}(?:\??\.[a-z_$]{1,40}\d?[a-z_$]{0,40})+$/i.test(value)
  return !isMember && (sign === '=' || (/\d/.test(value) && value.length >= 6))
}
