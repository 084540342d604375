/*
 * Compares what a quote function writes, character by character, with the literal expected in the
 * target language. A row holds the function, the text and the literal. The expected literals are
 * TypeScript strings themselves, so a backslash in the generated program is written twice here.
 */
import { expect, test } from 'vitest'
import {
  quoteC,
  quoteDart,
  quoteDouble,
  quoteDoubleBraces,
  quoteGo,
  quoteJava,
  quoteJavaKotlin,
  quoteKotlin,
  quoteObjC,
  quotePowerShell,
  quoteRName,
  quoteRust,
  quoteShell,
  quoteSingleBackslash,
  quoteSwift,
  quoteUnicodeBraces,
  quoteVerbatimCSharp,
} from './literals'

/**
 * The emoji lies beyond U+FFFF: escaped by UTF-16 unit it gives two escapes, d83d and dc4b, by
 * code point a single 1f44b.
 */
const mixed = 'a"\\\n\u0001é👋$x'

/**
 * Raw forms need a line break in the text, so their rows have one. A text that would end the raw
 * form, such as a quote before "#" in Rust, falls back to escapes.
 */
const literals: [quote: (text: string) => string, text: string, literal: string][] = [
  [quoteDouble, mixed, '"a\\"\\\\\\n\\u0001é👋$x"'],
  [quoteDouble, '\u2028\u202e', '"\\u2028\\u202e"'],
  [quoteDoubleBraces, mixed, '"a\\"\\\\\\n\\u{1}é👋$x"'],
  [quoteDart, '$x', '"\\$x"'],
  [quoteJavaKotlin, mixed, '"a\\"\\\\\\n\\u0001\\u00e9\\ud83d\\udc4b\\u0024x"'],
  [quoteJavaKotlin, '5 $', '"5 $"'],
  [quoteC, `${mixed}\b??/`, '"a\\"\\\\\\n\\001é👋$x\\b?\\?/"'],
  [quoteObjC, '"', '@"\\""'],
  [quoteShell, "O'Brien", "'O'\\''Brien'"],
  [quotePowerShell, "it's it’s", "'it''s it’’s'"],
  [quoteSingleBackslash, "O'Brien\\x", "'O\\'Brien\\\\x'"],
  [quoteVerbatimCSharp, 'a"\\\n', '@"a""\\\n"'],
  [quoteUnicodeBraces, mixed, '"a\\"\\\\\\n\\u{1}\\u{e9}\\U{1f44b}$x"'],
  [quoteGo, '{\n  "a": "\\t"\n}', '`{\n  "a": "\\t"\n}`'],
  [quoteGo, '`\n', '"`\\n"'],
  [quoteGo, 'a\r\nb', '"a\\r\\nb"'],
  [quoteRust, '"\n"', 'r#""\n""#'],
  [quoteRust, '"#\n', '"\\"#\\n"'],
  [quoteSwift, '"\n"', '#"""\n"\n"\n"""#'],
  [quoteSwift, '\\#(x)\n', '"\\\\#(x)\\n"'],
  [quoteKotlin, '{\n}', '"""{\n}"""'],
  [quoteKotlin, '$x\n', '"\\u0024x\\n"'],
  [quoteJava, '{\n"\\t"\n}', '"""\n{\n"\\\\t"\n}"""'],
  [quoteJava, 'a \nb', '"a \\nb"'],
  [quoteRName, 'Accept', 'Accept'],
  [quoteRName, 'X-Id`', '`X-Id\\``'],
  [quoteRName, 'next', '`next`'],
]

test.each(literals.map(([quote, ...texts]) => [quote.name, quote, ...texts] as const))(
  '%s writes its texts exactly',
  (_, quote, text, literal) => expect(quote(text)).toBe(literal),
)
