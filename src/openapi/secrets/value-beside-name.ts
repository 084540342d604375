import { bareAt, type Found, literalAt } from './literal-at'

// Where a value has a name of its own, "value" or "default", and another one tells what it is:
// { "name": "DB_PASSWORD", "value": "…" }, "password": { "value": "…" }, variable "password" { default = "…" }

const called = `(?:value|default)\\\\{0,3}["'\`]?\\s{0,9}`
const valueNames = new RegExp(`(?<![a-z]\\.)${called}(?:=>|[:=])\\s{0,9}|\\.default\\(\\s{0,9}`, 'gi')
const valueBefore = new RegExp(
  `(${called}[:=]\\s{0,9}\\\\{0,3}(["'\`]?))([^"'\`\\s]{1,80})\\2[\\s,]\\s{0,40}\\\\{0,3}["']?(?:name|key)\\\\{0,3}["']?\\s{0,9}[:=]\\s{0,9}\\\\{0,3}["']?$`,
  'i',
)

/** The name is what another member says: `name: DB_PASSWORD`, `config("DB_PASSWORD", …)` */
const isTold = /^\\{0,3}["'`](?!\]?\s{0,9}(?:=>|[:={]))/
const isToldInYaml = /(?:^|[\s{])(?:name|key):[ \t]{1,9}$/
/** The name is that of a whole: `password: { … }`, `variable "db_password" { … }`, and a field whose notes follow it */
const isWhole = /^\\{0,3}(?:["'`]\s?\{|["'`]?\]?\s{0,9}(?:=>|[:=]|string `))/

const farthest = 400
const yamlWord = /(?<=\n[ \t-]*(?:value|default):[ \t]+)[^\s"'#&*|>{[][^\n#]*/y
const settingsWord = /[^\s"'#&*|>{[][^\n#,}]*/y

/** @param before what stands before the name, which begins at `start` */
export function valueBesideName(
  text: string,
  start: number,
  end: number,
  before: string,
  isSettings: boolean,
): Found | undefined {
  const earlier = valueBefore.exec(before)
  if (earlier) {
    return { at: start - before.length + earlier.index + earlier[1]!.length, text: earlier[3]! }
  }
  const rest = text.slice(end, end + farthest)
  const isWithin = !isTold.test(rest) && !isToldInYaml.test(before)
  if (isWithin && !isWhole.test(rest) && !before.endsWith('<')) return undefined
  const line = before.slice(before.lastIndexOf('\n') + 1)
  const indent = /^[ \t]*(?:- +)?/.exec(line)![0].length + (isWithin ? 1 : 0)
  for (const { 0: name, index } of rest.matchAll(valueNames)) {
    if (!belongs(rest.slice(0, index), indent, isWithin)) return undefined
    const at = end + index + name.length
    const value = literalAt(text, at) ?? bareAt(text, at, isSettings ? settingsWord : yamlWord)
    if (value) return isSentence(value.text) ? undefined : value
  }
  return undefined
}

const marks = /[{([]|[)\]}]|[,;]|["']\s*\/?>|\n([ \t]*)(?=([^\s#]))/g

/** Whether what follows a name is still about it: it ends with its brackets, or with a line that stands farther left. */
function belongs(between: string, indent: number, isWithin: boolean): boolean {
  let depth = 0
  for (const [mark, space, first] of between.matchAll(marks)) {
    if (/[{([]/.test(mark)) depth++
    else if (/[)\]}]/.test(mark)) depth--
    else if (mark === ';' || mark.endsWith('>')) return false
    else if (depth > 0) continue
    else if (mark === ',' ? isWithin : first === '-' || (space!.length < indent && !/[{)}\]]/.test(first!)))
      return false
    if (depth < 0) return false
  }
  return depth < 2
}

/** "value" is also what a form shows beside a field, or what its documentation says. */
const isSentence = (value: string): boolean =>
  /\s/.test(value) &&
  /\b(?:an?|and|at|be|by|for|from|in|is|must|not?|of|or|the|this|to|too|with|your?)\b/i.test(value)
