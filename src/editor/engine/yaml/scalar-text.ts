import { chomping, type ScalarEvent, scalarStyle } from './events'

export const escapes: Record<string, string> = {
  '0': '\0',
  a: '\x07',
  b: '\b',
  t: '\t',
  '\t': '\t',
  n: '\n',
  v: '\v',
  f: '\f',
  r: '\r',
  e: '\x1b',
  ' ': ' ',
  '"': '"',
  '/': '/',
  '\\': '\\',
  N: '\x85',
  _: '\xa0',
  L: '\u2028',
  P: '\u2029',
}

/** The text that a scalar stands for: unquoted, unescaped, its lines folded. */
export function scalarText(input: string, event: ScalarEvent): string {
  if (event.start === -1) return ''
  const source = input.slice(event.start, event.end)
  if (event.simple) return source
  switch (event.style) {
    case scalarStyle.plain:
      return foldLines(source)
    case scalarStyle.singleQuoted:
      return foldLines(source).replaceAll("''", "'")
    case scalarStyle.doubleQuoted:
      return decodeEscapes(source)
    default:
      return blockText(source, event)
  }
}

const lineBreak = /\r\n|\r|\n/

/** Blanks around a line break go; one break reads as a space, each further one as a line feed. */
function foldLines(source: string): string {
  const lines = source.split(lineBreak)
  if (lines.length === 1) return source
  let text = trimBlanks(lines[0]!, 'end')
  let breaks = 0
  for (let index = 1; index < lines.length; index++) {
    breaks++
    const isLast = index === lines.length - 1
    const line = trimBlanks(lines[index]!, isLast ? 'start' : 'both')
    if (line === '' && !isLast) continue
    text += (breaks === 1 ? ' ' : '\n'.repeat(breaks - 1)) + line
    breaks = 0
  }
  return text
}

const isBlank = (char: string | undefined) => char === ' ' || char === '\t'

function trimBlanks(line: string, side: 'start' | 'end' | 'both'): string {
  let start = 0
  let end = line.length
  if (side !== 'end') while (isBlank(line[start])) start++
  if (side !== 'start') while (end > start && isBlank(line[end - 1])) end--
  return line.slice(start, end)
}

/** Escapes are taken out before the lines fold, so that an escaped blank at a line's end stays. */
function decodeEscapes(source: string): string {
  const parts: string[] = []
  const kept: string[] = []
  let rest = 0
  for (let at = source.indexOf('\\'); at !== -1; at = source.indexOf('\\', rest)) {
    parts.push(source.slice(rest, at))
    const escaped = source[at + 1]!
    const digits = escaped === 'x' ? 2 : escaped === 'u' ? 4 : escaped === 'U' ? 8 : 0
    if (escaped === '\n' || escaped === '\r') {
      // A break after a backslash joins the lines without a space; only empty lines after it count.
      const gap = /^[ \t\r\n]+/.exec(source.slice(at + 1))![0]
      kept.push('\n'.repeat(gap.split(lineBreak).length - 2))
      rest = at + 1 + gap.length
    } else if (digits > 0) {
      kept.push(characterOf(Number.parseInt(source.slice(at + 2, at + 2 + digits), 16)))
      rest = at + 2 + digits
    } else {
      kept.push(escapes[escaped]!)
      rest = at + 2
    }
  }
  parts.push(source.slice(rest))
  if (parts.length === 1) return foldLines(source)
  // No YAML text holds a NUL, so it can stand for what was taken out.
  const folded = foldLines(parts.join('\0')).split('\0')
  return folded.map((part, index) => part + (kept[index] ?? '')).join('')
}

const characterOf = (point: number): string => (point > 0x10ffff ? '\ufffd' : String.fromCodePoint(point))

function blockText(source: string, event: ScalarEvent): string {
  if (source === '') return ''
  const lines = source.split(lineBreak)
  if (lines.at(-1) === '') lines.pop()
  const folded = event.style === scalarStyle.folded
  let text = ''
  let emptyLines = 0
  let previous: 'none' | 'ordinary' | 'indented' = 'none'
  for (const line of lines) {
    const content = event.blockIndent === -1 ? '' : line.slice(event.blockIndent)
    if (content === '') {
      emptyLines++
      continue
    }
    const indented = isBlank(content[0])
    if (previous === 'none') text += '\n'.repeat(emptyLines)
    else if (!folded || indented || previous === 'indented') text += '\n'.repeat(emptyLines + 1)
    else text += emptyLines === 0 ? ' ' : '\n'.repeat(emptyLines)
    text += content
    previous = indented ? 'indented' : 'ordinary'
    emptyLines = 0
  }
  if (event.chomping === chomping.strip) return text
  const last = previous === 'none' ? '' : '\n'
  return event.chomping === chomping.keep ? text + '\n'.repeat(emptyLines) + last : text + last
}
