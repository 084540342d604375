import { isSecretValue, mayNameSecret, spokenName } from '../../base/secret-name'
import { bareAt, type Found, literalAt } from './literal-at'
import { isOpen } from './open-value'
import { valueBesideName } from './value-beside-name'

// How documents, programs, settings and commands write a secret beside its name.

/** Every name of a secret holds one of these; to look for them is quicker than to judge each name. */
export const wordsInNames =
  'pass|ps?wd|kennwort|wachtwoord|contrase|senha|mot[_-]?de|secret|token|key|authorization|cookie|jwt|credential|salt|sess|' +
  '(?<![a-z])(?:otp|pat|pin|pw|sid)(?![a-z])'

const nameCharacter = /[\wñ.-]/i
const longestName = 80

/** Quotes within a JSON text are escaped. */
const quote = `\\\\{0,3}["'\`]`

/** What only makes a secret of its text, or another kind of text: `String::from("…")`, `await bcrypt.hash("…")`, `[]byte("…")` */
const wrapped =
  '(?:(?:await |new )?(?:\\[\\]byte|[\\w$.:>()-]{0,40}(?:hash\\w{0,12}|crypt|encode|from|md5|sha\\d{0,3})|Field|Some|Secret\\w{0,12})?\\(\\s{0,40}|\\[\\s{0,40})?'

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
/** The rest of a line of settings, or one of several there. */
const toEnd = /[^\s"'#&*|>{[][^\n#]*/y
const wordInSettings = /[^\s"'#&*|>{[][^\s#,}\]"']*(?![^\s#,}\]"']|[ \t]+[a-z])/y
const restOfWord = /[^\s"'`&<>,;(){}[\]\\]*/y
/** "<param name='token'>The token to use.</param>" is prose. */
const element = { bare: /[^<>\s]+(?=\s*<)/y, isTold: true }
const indented = /(?:[ \t]+[^\n]+(?:\n|$))+/y

/** "omit(user, 'password', 'email')" takes names only, and "addError('password', 'Too short')" tells people of them. */
const takesPair =
  /(?<!err\w{0,9}\.)\b(?!\w{0,40}(?:err|message))\w{0,40}(?:set|add|append|put|with|header|define|env|get|fetch|default|property|variable|param|option|config|field|resvalue|env\.|flag\.|map\.of|new)\w{0,20}(?:<\w{1,20}>)?(?:\(|(?<=environment|property|field|resvalue) )\s{0,9}(?:&?["'`]?[^"'`(),\n]{1,40}["'`]?,\s{0,9}){0,2}\\{0,3}["'`]$|[{,}]\s{0,40}\{\s{0,9}"$/i

const spellings: Spelling[] = [
  // name = "value", "name": "value", name := "value", ${NAME:-value}, headers["name"] = "value", "name": ["value"]
  spelling(
    `(?:${quote})?\\]?\\s{0,40}(?::=|[|+?]=|:[-+]|[=:])(?![=:]|//)(?:[ \\t]{10,40}|\\s{0,9})${wrapped}`,
    {
      // But not: isNew ? "password" : "text"
      before: /(?<!\?\s{0,9}\\{0,3}["'`])$/,
      bare: word,
    },
  ),
  // password == "value"
  spelling(`(?:${quote})?\\]?\\s{0,9}[!=]==?\\s{0,9}`, { name: /pass(?:word|phrase)?$/i }),
  // "name" => "value", "name" to "value"
  spelling(`${quote}\\s{0,40}(?:[=-]>|(?<="\\s{0,9})(?:to|with)\\b)\\s{0,9}${wrapped}`),
  // :name => "value", string Name => "value"
  spelling('\\s{0,40}=>\\s{0,9}', { before: /(?<![:\w]):$|\bstring\??\s$/ }),
  // name: Type = "value"
  spelling(`\\??\\s{0,9}:\\s{0,9}(?:&(?:'\\w{1,40} )?)?[a-z_][\\w.<>[\\]|? ]{0,60}=\\s{0,9}${wrapped}`),
  // name string = "value", Name { get; set; } = "value"
  spelling('\\s{1,40}(?:string|\\{[\\w\\s;]{3,40}\\})\\s{0,40}=\\s{0,9}'),
  // process.env.NAME || "value", getenv("NAME") ?: "value", var("NAME").unwrap_or("value"), fetch("NAME") { "value" }
  spelling(
    `(?:${quote})?[\\])]{0,2}(?:\\s{1,9}(?:\\|\\||\\?\\?|\\?:|or\\b)=?|\\.unwrap_or\\w{0,5}\\((?:\\|\\w\\| ?)?|(?<=\\))\\s\\{)\\s{0,9}`,
  ),
  // headers.set("name", "value"), define('NAME', 'value'), env.get("NAME", "value")
  spelling(`${quote}\\s{0,9},\\s{0,9}`, { before: takesPair }),
  // setName("value"), .password("value"), password.set("value")
  spelling(`\\(\\s{0,9}${wrapped}`, {
    name: /(?:^|[._])(?:set|with)(?!_?cookie)_?\w+$|^\.(?!cookie|find|generate|get|require)\w+$|\.equals(?:ignorecase)?$|password\.(?:set|convention)$/i,
  }),
  // <entry key="…">value</entry>, <key>…</key><string>value</string>, <param-name>…</param-name><param-value>value
  spelling(`${quote}(?:[^<>]{0,200}(?<!/)>\\s{0,40}<(?:[\\w:-]{0,20}value|string)>\\s{0,40}|\\s{0,9}>)`, {
    before: /\b(?:key|name)\s{0,9}=\s{0,9}\\{0,3}["']$/i,
    ...element,
  }),
  spelling('</[\\w:-]{1,40}>\\s{0,40}<(?:[\\w:-]{0,20}value|string|td|dd)>\\s{0,40}', {
    before: /<(?:[\w:-]{0,20}(?:key|name)|t[dh]|dt)>\s{0,40}$/i,
    ...element,
  }),
  // --name value, ["--name", "value"]
  spelling(`${quote}\\s{0,9}(?:,\\s{0,40}|\\n\\s{0,40}-[ \\t]+)`, {
    name: /^--?[\w-]{4}/,
    before: /(?<!(?:argument|option)\(\s{0,9}["'])$/i,
  }),
  spelling('(?:,?[ \\t]+|\\n\\s{0,40}-[ \\t]+)', {
    name: /^--?[\w-]{4}/,
    bare: /(?![-[]|and\b|or\b)(?:[^\s"'`;|&,\]]+(?=\s*(?:$|[\n;|&\\,\]]|-))|(?=\S*\d)[^\s"'`;|&,\]]{4,})/y,
    isTold: true,
  }),
  // ENV NAME value, machine … login … password value
  spelling('[ \\t]+', {
    before: /(?:^ENV |\nENV |\bsetx |#define |\bmachine \S{1,200} login \S{1,80} )$/,
    bare: word,
    isTold: true,
  }),
  // SET PASSWORD = PASSWORD('…')
  spelling("\\(\\s{0,9}(?=')", { name: /^password$/i, before: /\bset\b[^\n;]{0,100}[\s=]$/i }),
  // storePassword "value", ALTER USER … PASSWORD '…', with the password `value`
  spelling('[ \\t]+(?=["\'`])', { name: /password$/i }),
  // proxy_set_header X-Api-Key "value"
  spelling('[ \\t]+(?=["\'])', { before: /header $/ }),
  // name: |
  //   value
  spelling(':\\s{0,9}[|>][-+\\d]{0,2}[ \\t]*\\n', { bare: indented, isTold: true }),
]

/** What a program calls a cookie is its name more often than its value. */
const namesCookie = /cookie$/i

/** `s2sToken = s2sToken`, and `SecretOrg = "org"`, which is one of several kinds: whoever reads the name knows the value. */
const repeats = (name: string, value: string): boolean =>
  ` ${spokenName(name)}`.endsWith(` ${spokenName(value)}`)

/**
 * Those that are secret, in their order.
 *
 * @param isSettings whether a word without quotes is a value, as in files of settings
 */
export function* namedValues(text: string, isSettings = false): Generator<Found & { name: string }> {
  let from = 0
  const words = new RegExp(wordsInNames, 'gi')
  for (let found = words.exec(text); found; found = words.exec(text)) {
    const { start, end } = nameAround(text, found.index, words.lastIndex)
    words.lastIndex = Math.max(words.lastIndex, end)
    if (start < from || end - start > longestName) continue
    const name = text.slice(start, end)
    if (!mayNameSecret(name)) continue
    const value = valueAfter(text, start, end, isSettings)
    if (!value || value.at < from || isOpen(value.text) || !isSecretValue(name, value.text)) continue
    if (repeats(name, value.text) || (namesCookie.test(name) && !/[=\d]/.test(value.text))) continue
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

function valueAfter(text: string, start: number, end: number, isSettings: boolean): Found | undefined {
  const before = text.slice(Math.max(0, start - 120), start)
  const name = text.slice(start, end)
  for (const { after, before: condition, name: form, bare, isTold } of spellings) {
    if (form && !form.test(name)) continue
    after.lastIndex = end
    const sign = after.exec(text)?.[0]
    if (!sign) continue
    if (condition && !condition.test(before)) continue
    const at = end + sign.length
    const literal = literalAt(text, at)
    if (literal) return isNameWithin(literal, sign, text) ? undefined : literal
    const isSetting = isSettings && bare === word && !/[\n[(]/.test(sign)
    const value =
      bare &&
      bareAt(text, at, isSetting ? (/(?:^|\n)[ \t]*(?:- +)?$/.test(before) ? toEnd : wordInSettings) : bare)
    if (value && (isTold || isSetting || isToldBy(sign, value, text, before))) return value
  }
  return valueBesideName(text, start, end, before, isSettings)
}

/** "secret": ["user", "home_folder"] names what is one, and 'password' => ['min' => 8] tells more of it. */
function isNameWithin({ at, text: value }: Found, sign: string, text: string): boolean {
  const bracket = /[[(]\s*$/.exec(sign)?.[0]
  const [, next] = /^\\*["'`]\s*(,|:|=>)/.exec(text.slice(at + value.length, at + value.length + 40)) ?? []
  if (!bracket || !next) return false
  return next !== ',' || (bracket.startsWith('[') && /^[a-z]+(?:[-_ ][a-z]+)*$/i.test(value))
}

/**
 * In a program "password = user.password" and "token: String" tell nothing, while "DB_PASS=swordfish" comes from a file
 * or a command.
 */
function isToldBy(sign: string, { at, text: value }: Found, text: string, before: string): boolean {
  if (/[\n[(]/.test(sign) || text[at + value.length] === '(') return false
  // ${NAME:-value}
  if (before.endsWith('${')) return true
  const isMember = /^[a-z_$]{1,40}\d?[a-z_$]{0,40}(?:\??\.[a-z_$]{1,40}\d?[a-z_$]{0,40})+$/i.test(value)
  // class CreateTokenV2 : EditTokenV2
  if (isMember || before.endsWith('class ')) return false
  // connect(token=token_of(user), secret=app_secret, key=keys['app'])
  const isArgument = /^(?:\[|\)|,\s)/.test(text.slice(at + value.length, at + value.length + 2))
  return (
    (sign === '=' && !isArgument) ||
    (/\d/.test(value) && value.length >= 6 && text[at + value.length] !== '[')
  )
}
