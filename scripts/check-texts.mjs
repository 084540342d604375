// Every text key that the page's code names must stand in the English table, and none that it does not.
import { readdirSync, readFileSync } from 'node:fs'
import { join, resolve } from 'node:path'

const root = resolve(import.meta.dirname, '../src')
const tables = join(root, 'locales/en')

const known = new Set()
function collect(prefix, texts) {
  for (const [name, value] of Object.entries(texts)) {
    // Code names a text that counts without its plural form.
    if (typeof value === 'string') known.add(`${prefix}.${name.replace(/_(one|other)$/, '')}`)
    else collect(`${prefix}.${name}`, value)
  }
}
const groups = readdirSync(tables).map((file) => file.replace(/\.json$/, ''))
for (const group of groups) collect(group, JSON.parse(readFileSync(join(tables, `${group}.json`), 'utf8')))

const string = /'([^'\n]*)'|"([^"\n]*)"|`([^`]*)`/g
const looksLikeKey = new RegExp(`^(${groups.join('|')})(\\.[\\w-]+)+$`)

/** `const say = (key) => t(`group.${key}`)`: later `say('name')` names a text. */
const completing = /const (\w+) = \([^()\n]*\)[^`\n]*\bt\(`([\w.]+\.)\$\{\w+\}`/g

/** The source of the first argument, from the character after the opening bracket. */
function firstArgument(source, start) {
  let depth = 0
  for (let at = start; at < source.length; at++) {
    const sign = source[at]
    if (sign === "'" || sign === '"' || sign === '`') at = source.indexOf(sign, at + 1)
    else if ('([{'.includes(sign)) depth++
    else if (')]}'.includes(sign) && depth-- === 0) return source.slice(start, at)
    else if (sign === ',' && depth === 0) return source.slice(start, at)
    if (at < start) break // A quote without its partner.
  }
  return ''
}

function* keysIn(source) {
  for (const call of source.matchAll(/\b(?:i18n\.)?t\(\s*/g)) {
    const argument = firstArgument(source, call.index + call[0].length).trim()
    for (const [whole, single, double, template] of argument.matchAll(string)) {
      const key = single ?? double ?? template
      if (whole === argument || looksLikeKey.test(key) || template?.includes('${')) yield key
    }
  }
  for (const [, helper, prefix] of source.matchAll(completing)) {
    const named = new RegExp(`\\b${helper}\\(\\s*'([\\w.]+)'`, 'g')
    for (const [, name] of source.matchAll(named)) yield prefix + name
  }
  // Keys kept in a table beside the value that they name, and those of texts with marks.
  const named = /(?:\w*[kK]ey: |\bi18nKey=|\b(?:title|text|accept|cancel): )['"]([^'"\n]+)['"]/g
  for (const [, key] of source.matchAll(named)) if (looksLikeKey.test(key)) yield key
}

function isKnown(key) {
  if (known.has(key)) return true
  if (!key.includes('${')) return false
  const pattern = key
    .split(/\$\{[^}]*\}/)
    .map((part) => part.replace(/[.*+?^${}()|[\]\\]/g, '\\$&'))
    .join('.+')
  return [...known].some((text) => new RegExp(`^${pattern}$`).test(text))
}

let wrong = 0
function report(problem) {
  wrong++
  console.error(problem)
}

let code = ''
for (const entry of readdirSync(root, { recursive: true, withFileTypes: true })) {
  if (!entry.isFile() || !/(?<!\.test)\.tsx?$/.test(entry.name)) continue
  const file = join(entry.parentPath, entry.name)
  const source = readFileSync(file, 'utf8')
  code += source
  for (const key of keysIn(source)) {
    if (!isKnown(key)) report(`src/${file.slice(root.length + 1)}: no English text for "${key}"`)
  }
}

// The last part of a key stands somewhere as a word, or a text is put together that begins or ends like it.
const words = new Set(code.match(/[\w-]+/g))
const joined = new RegExp(`\`(?:(?:${groups.join('|')})\\.(?:\\w+\\.)*(\\w*))?\\$\\{[^\`]*?\\}(\\w*)\``, 'g')
const affixes = [...code.matchAll(joined)].filter(([, start, end]) => start || end?.length > 2)
const isNamed = (name) =>
  words.has(name) ||
  words.has(name.replaceAll('_', '-')) ||
  affixes.some(([, start = '', end]) => name.startsWith(start) && name.endsWith(end))
for (const key of known) {
  if (!/^(?:said|judged)\./.test(key) && !isNamed(key.split('.').at(-1)))
    report(`No code uses the English text "${key}"`)
}

// What the host and the checks say is found by its words: they stand in the code, a value for each pair of braces.
const tableOf = (group) => JSON.parse(readFileSync(join(tables, `${group}.json`), 'utf8'))
const { schema: _ofTheValidator, ...said } = { ...tableOf('said'), ...tableOf('judged') }
const value = String.raw`(?:\{?\$\{[^\n]*?\}\}?|\$1|%s|[\]}])`
for (const [key, text] of Object.entries(said)) {
  const words = text.split(/\{\{\w+\}\}/).map((part) => part.replace(/[.*+?^${}()|[\]\\]/g, '\\$&'))
  if (!new RegExp(words.join(value)).test(code)) report(`No code says "${text}", the text "${key}"`)
}
process.exitCode = wrong > 0 ? 1 : 0
