// Every language says all that English says, and keeps what a screen, a program or a reader needs as it is.
// `node scripts/check-translations.mjs ja-JP` reads only that one. What is only missing stops a release (`--release`), not
// whoever works on a text: until then its readers get the English one.
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join, resolve } from 'node:path'

const root = resolve(import.meta.dirname, '../src/locales')

const fixedTerms =
  `Korrindal HTTP HTTPS HTTP/1.1 HTTP/2 TLS SSL mTLS WebSocket SSE gRPC GraphQL MCP A2A JSON-RPC REST OAuth
  PKCE JWT JWS JWKS NTLM Digest Hawk AWS ASAP EdgeGrid CORS CSP stdio OpenAPI Swagger JSON YAML XML CSV HTML Markdown
  PEM CRT PFX/P12 Base64 UTF-8 PNG JPEG SQL DDL DML JSONPath UUID Protobuf Postman GitHub Git cURL MySQL Oracle
  Jenkins Chrome macOS Akamai oneOf anyOf allOf SELECT NULL`.split(/\s+/)
/**
 * Longest first, as the first alternative that fits wins: with JSON ahead, JSON-RPC would be found
 * as JSON only. The looks to both sides keep HTTP from being found within HTTPS.
 */
const fixed = new RegExp(
  `(?<![\\w/])(?:${fixedTerms
    .sort((a, b) => b.length - a.length)
    .map(RegExp.escape ?? ((term) => term.replaceAll('.', '\\.')))
    .join('|')})(?![\\w/])`,
  'g',
)

const kept = {
  'what stands in braces': (text) => text.match(/\{\{\w+\}\}|\{\w+\}/g) ?? [],
  marks: (text) => text.match(/<\/?\w+\/?>/g) ?? [],
  'line breaks': (text) => text.match(/\n/g) ?? [],
  // A term counts once, however often it stands there. Where none does, match gives null, which
  // makes an empty set.
  terms: (text) => [...new Set(text.match(fixed))],
}

/** Texts by key. A text that counts is one entry, with its forms. */
function readTexts(language) {
  const texts = new Map()
  const collect = (prefix, value) => {
    for (const [name, text] of Object.entries(value)) {
      // items_one and items_other become one entry, items, with the forms "one" and "other"; a
      // name without such an ending gets the form ''.
      const [, plain, form] = /^(.*?)(?:_(zero|one|two|few|many|other))?$/.exec(name)
      const key = `${prefix}.${plain}`
      if (typeof text === 'object') collect(`${prefix}.${name}`, text)
      else texts.set(key, { ...texts.get(key), [form ?? '']: text })
    }
  }
  for (const file of readdirSync(join(root, language)))
    if (file.endsWith('.json'))
      collect(file.slice(0, -'.json'.length), JSON.parse(readFileSync(join(root, language, file), 'utf8')))
  return texts
}

/**
 * Yields a sentence for each fault, but puts absent texts into `missing`, as these fail only a
 * release. It reads `english` and `missing`, so both must be set before the loop below runs it.
 */
function* faults(language) {
  const texts = readTexts(language)
  const plurals = new Intl.PluralRules(language).resolvedOptions().pluralCategories
  const separatesWords = !/^(zh|ja)/.test(language)
  for (const key of texts.keys()) if (!english.has(key)) yield `${key}: English has no such text`
  for (const [key, original] of english) {
    const forms = texts.get(key)
    if (!forms) {
      missing.push(`${language}/${key}`)
      continue
    }
    // English decides whether a text counts, the language which forms that takes: "one" and
    // "other" in English, "other" alone in Japanese.
    const wanted = 'other' in original ? plurals : ['']
    if (Object.keys(forms).sort().join() !== [...wanted].sort().join())
      yield `${key}: needs the forms ${wanted.join(', ')}`
    for (const [form, text] of Object.entries(forms)) {
      // A form that English lacks, such as "few", is held against its "other".
      const from = original[form] ?? original.other ?? original['']
      if (!text.trim()) yield `${key}: is empty`
      for (const [what, find] of Object.entries(kept)) {
        // Left out on both sides for these forms, so "one file" may stand for "{{count}} file".
        const isKept = (part) => !(part === '{{count}}' && ['zero', 'one', 'two'].includes(form))
        const [before, after] = [from, text].map((one) => find(one).filter(isKept).sort())
        const lost = before.filter((part) => !after.includes(part))
        // A translation may add a term but lose none; everything else must stand exactly as often
        // as in English. Both lists are sorted, since the order of words may differ.
        if (what === 'terms' ? lost.length > 0 : before.join() !== after.join())
          yield `${key}: ${what} of "${from}" are not those of "${text}"`
      }
      // A blank in front counts 1 and one behind 2, so each of the four cases has its own number,
      // from 0 to 3.
      if (
        separatesWords &&
        /^\s/.test(from) + /\s$/.test(from) * 2 !== /^\s/.test(text) + /\s$/.test(text) * 2
      )
        yield `${key}: the blank at an edge joins it to something`
    }
  }
}

const english = readTexts('en')
const languages = readdirSync(root).filter((name) => existsSync(join(root, name, 'index.ts')))
const chosen = process.argv.slice(2).filter((word) => word !== '--release')
const missing = []
let count = 0
for (const language of chosen.length > 0 ? chosen : ['en', ...languages])
  for (const fault of faults(language)) {
    count++
    console.error(`${language}/${fault}`)
  }
if (missing.length > 0)
  console.log(
    `Still to be translated before a release: ${missing.slice(0, 20).join(', ')}${missing.length > 20 ? '…' : ''}`,
  )
process.exitCode = count > 0 || (missing.length > 0 && process.argv.includes('--release')) ? 1 : 0
