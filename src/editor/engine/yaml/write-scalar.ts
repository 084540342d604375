import { scalarStyle } from './events'
import type { BlockText, ScalarNode } from './nodes'
import type { PresenterOptions, ScalarStyleContext } from './presenter-options'
import { allowedStyles, usableWidth } from './scalar-style'
import { escapes } from './scalar-text'

interface ScalarPlace {
  isKey?: boolean
  /** Inside brackets. */
  isInFlow?: boolean
  /** Where the lines of a block text start. */
  contentColumn?: number
}

interface ScalarText {
  first: string
  /** The lines below the first, each with its line break before it. */
  further: string
  keepsBreaks: boolean
}

export function writeScalar(
  node: ScalarNode,
  presenterOptions: PresenterOptions,
  { isKey = false, isInFlow = false, contentColumn = 0 }: ScalarPlace,
): ScalarText {
  const { source, value } = node
  const onOneLine = (first: string): ScalarText => ({ first, further: '', keepsBreaks: false })
  if (typeof source === 'object' && !isKey && !isInFlow) {
    return blockText(source, contentColumn, presenterOptions.indent)
  }
  if (typeof source === 'string' && !(isInFlow && /^$|[,[\]{}]/.test(source))) return onOneLine(source)

  const context: ScalarStyleContext = {
    presenterOptions,
    node,
    isKey,
    flowOnly: isInFlow,
    style: node.style,
    allowedStylesMask: allowedStyles(node, presenterOptions.schema, isKey, isInFlow),
    shiftOfContent: contentColumn,
  }
  for (const rule of presenterOptions.scalarStyleRules) rule(context)

  switch (context.style) {
    case scalarStyle.plain:
      return onOneLine(value)
    case scalarStyle.singleQuoted:
      return onOneLine(`'${value.replaceAll("'", "''")}'`)
    case scalarStyle.doubleQuoted:
      return onOneLine(`"${value.replace(needsEscape, escaped)}"`)
    case scalarStyle.literal:
      return blockText(asBlockText(value, '|'), contentColumn, presenterOptions.indent)
    case scalarStyle.folded: {
      const width = usableWidth(presenterOptions.lineWidth, contentColumn)
      return blockText(asBlockText(value, '>', width), contentColumn, presenterOptions.indent)
    }
  }
}

function asBlockText(value: string, indicator: '|' | '>', width = 0): BlockText {
  const content = value.endsWith('\n') ? value.slice(0, -1) : value
  const keepsBreaks = value === '\n' || value.endsWith('\n\n')
  return {
    indicator,
    chomping: keepsBreaks ? '+' : value.endsWith('\n') ? '' : '-',
    lines: indicator === '>' ? foldedLines(content, width) : content.split('\n'),
  }
}

function blockText({ indicator, chomping, lines }: BlockText, column: number, indent: number): ScalarText {
  // Without the number a reader would take the text's own blanks for indentation.
  const indentation = lines.find((line) => line !== '')?.startsWith(' ') ? indent : ''
  return {
    first: `${indicator}${indentation}${chomping}`,
    further: lines.map((line) => (line === '' ? '\n' : `\n${' '.repeat(column)}${line}`)).join(''),
    keepsBreaks: chomping === '+',
  }
}

/** The lines that fold back to the text: one break reads as a space, unless a line next to it begins with a blank. */
function foldedLines(text: string, width: number): string[] {
  const lines: string[] = []
  let previous = ' '
  for (const line of text.split('\n')) {
    const isOrdinary = line !== '' && !isBlank(line[0])
    if (isOrdinary && !isBlank(previous)) lines.push('')
    lines.push(...(isOrdinary ? wrapped(line, width) : [line]))
    if (line !== '') previous = line[0]!
  }
  return lines
}

const isBlank = (char: string | undefined) => char === ' ' || char === '\t'

/** Breaks only at single blanks between words: any other blank would be lost or change the folding. */
function wrapped(line: string, width: number): string[] {
  const lines: string[] = []
  let start = 0
  let last = -1
  for (const { index } of line.matchAll(/(?<=[^ \t]) (?=[^ \t])/g)) {
    if (index - start > width && last !== -1) {
      lines.push(line.slice(start, last))
      start = last + 1
    }
    last = index
  }
  if (line.length - start > width && last >= start) {
    lines.push(line.slice(start, last))
    start = last + 1
  }
  return [...lines, line.slice(start)]
}

// In Unicode mode a surrogate matches only when it is unpaired.
const needsEscape = /["\\\0-\x1f\x7f-\xa0\u2028\u2029\ufeff\ufffe\uffff\ud800-\udfff]/gu

const shortEscapes = new Map(
  Object.entries(escapes)
    .filter(([letter]) => !' /\t'.includes(letter))
    .map(([letter, char]) => [char, `\\${letter}`]),
)

function escaped(char: string): string {
  const code = char.charCodeAt(0)
  const long = code < 0x100 ? `x${hex(code, 2)}` : `u${hex(code, 4)}`
  return shortEscapes.get(char) ?? `\\${long}`
}

const hex = (code: number, digits: number) => code.toString(16).toUpperCase().padStart(digits, '0')
