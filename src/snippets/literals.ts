// Texts as literals of each language. Whatever a document holds stays data in the program:
// every text of a request that a program contains comes through here.

/** What reads badly raw, is refused by a compiler, or turns the direction of the text around it. */
const unprintable = /[\\"\p{Cc}\u2028\u2029\u202A-\u202E\u2066-\u2069\uFEFF]/gu
const hidden = /(?!\n)[\p{Cc}\u2028\u2029\u202A-\u202E\u2066-\u2069\uFEFF]/u
const shortEscapes: Record<string, string> = {
  '\\': '\\\\',
  '"': '\\"',
  '\n': '\\n',
  '\r': '\\r',
  '\t': '\\t',
}

const doubleQuotes = (escaped: (code: number) => string) => (text: string) =>
  `"${text.replace(unprintable, (mark) => shortEscapes[mark] ?? escaped(mark.charCodeAt(0)))}"`

const fourDigits = (code: number): string => `\\u${code.toString(16).padStart(4, '0')}`
const inBraces = (code: number): string => `\\u{${code.toString(16)}}`

/** JavaScript, Python, Go, F# and Clojure. */
export const quoteDouble = doubleQuotes(fourDigits)

/**
 * What JSON can hold, as such a language writes it over several lines.
 *
 * @param words that stand for true, false and null
 */
export function quoteJson(value: unknown, words = ['true', 'false', 'null'], indent = ''): string {
  if (typeof value === 'string') return quoteDouble(value)
  if (typeof value === 'boolean') return words[value ? 0 : 1]!
  if (typeof value !== 'object' || value === null) return value === null ? words[2]! : JSON.stringify(value)
  const inner = `${indent}  `
  const members = Array.isArray(value)
    ? value.map((item) => quoteJson(item, words, inner))
    : Object.entries(value).map(([name, item]) => `${quoteDouble(name)}: ${quoteJson(item, words, inner)}`)
  const [open, close] = Array.isArray(value) ? '[]' : '{}'
  return members.length > 0
    ? `${open}\n${members.map((member) => `${inner}${member},\n`).join('')}${indent}${close}`
    : `${open}${close}`
}

/** Rust, Swift and OCaml. */
export const quoteDoubleBraces = doubleQuotes(inBraces)

/** Several lines, such as a body of JSON, as they read: unless something in them would be lost or end the literal. */
const rawOr =
  (raw: (text: string) => string, ends: RegExp, quote: (text: string) => string) =>
  (text: string): string =>
    text.includes('\n') && !hidden.test(text) && !ends.test(text) ? raw(text) : quote(text)

export const quoteGo = rawOr((text) => `\`${text}\``, /`/, quoteDouble)

export const quoteRust = rawOr((text) => `r#"${text}"#`, /"#/, quoteDoubleBraces)

export const quoteOcaml = rawOr((text) => `{|${text}|}`, /\|\}/, quoteDoubleBraces)

export const quoteSwift = rawOr((text) => `#"""\n${text}\n"""#`, /"""|\\#/, quoteDoubleBraces)

/** A "$" would start an interpolation. */
export const quoteDart = (text: string): string => quoteDouble(text).replaceAll('$', '\\$')

/** Compilers guess the encoding of Java sources, so only ASCII is sure. Kotlin starts a template at "$". */
export const quoteJavaKotlin = (text: string): string =>
  quoteDouble(text).replace(/[^\0-\x7f]|\$(?=[\w{`])/g, (unit) => fourDigits(unit.charCodeAt(0)))

export const quoteKotlin = rawOr((text) => `"""${text}"""`, /"""|"$|\$|[^\0-\x7f]/, quoteJavaKotlin)

/** A text block: it takes escapes, and loses blanks at the end of a line. */
export const quoteJava = rawOr(
  (text) => `"""\n${text.replaceAll('\\', '\\\\')}"""`,
  /"""|"(?![\s\S])|[ \t]$|[^\0-\x7f]/m,
  quoteJavaKotlin,
)

const cEscapes: Record<string, string> = { ...shortEscapes, '\b': '\\b', '\f': '\\f' }

/** Two question marks can start a trigraph, and "??/" is a backslash. */
export const quoteC = (text: string): string =>
  `"${text
    .replace(
      /[\\"\0-\x1f\x7f]/g,
      (mark) => cEscapes[mark] ?? `\\${mark.charCodeAt(0).toString(8).padStart(3, '0')}`,
    )
    .replace(/\?(?=\?)/g, '?\\')}"`

/** Each line by itself: the compiler joins them. */
export const quoteLinesC = (text: string): string[] => text.split(/(?<=\n)/).map(quoteC)

export const quoteObjC = (text: string): string => `@${quoteC(text)}`

export const quoteShell = (text: string): string => `'${text.replaceAll("'", "'\\''")}'`

/** PowerShell ends a text at typographic quotes too. */
export const quotePowerShell = (text: string): string => `'${text.replace(/['\u2018-\u201B]/g, '$&$&')}'`

/** PHP and Ruby. */
export const quoteSingleBackslash = (text: string): string => `'${text.replace(/[\\']/g, '\\$&')}'`

export const quoteVerbatimCSharp = (text: string): string => `@"${text.replaceAll('"', '""')}"`

/** R: the short escape ends at four digits. */
export const quoteUnicodeBraces = (text: string): string =>
  `"${text.replace(/[\\"]|[^ -~]/gu, (mark) => {
    const code = mark.codePointAt(0)!
    return shortEscapes[mark] ?? (code > 0xffff ? `\\U{${code.toString(16)}}` : inBraces(code))
  })}"`

const reservedInR = /^(if|else|repeat|while|function|for|next|break|TRUE|FALSE|NULL|Inf|NaN|NA(_\w+)?|in)$/

export const quoteRName = (name: string): string =>
  /^([a-z]|\.(?!\d))[\w.]*$/i.test(name) && !reservedInR.test(name)
    ? name
    : `\`${name.replace(/[\\`]/g, '\\$&').replaceAll('\r', '\\r').replaceAll('\n', '\\n')}\``
