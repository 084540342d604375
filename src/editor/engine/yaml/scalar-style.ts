/*
 * Chooses the style in which a scalar is written. `allowedStyles` returns a mask with one bit per
 * style, the layout that `allows` tests in the context. The rules run in array order over one
 * shared context, each seeing the style that the previous ones left. Rules that ask for `plain`
 * therefore do nothing once an earlier one has moved away from it. The last rule falls back to
 * double quotes, whose bit `allowedStyles` sets for every text.
 */
import { type ScalarStyle, scalarStyle } from './events'
import type { ScalarNode } from './nodes'
import type { ScalarStyleContext, ScalarStyleRule } from './presenter-options'
import { resolvePlain, type YamlSchema } from './tag-types'

const { plain, singleQuoted, doubleQuoted, literal, folded } = scalarStyle

const allows = ({ allowedStylesMask }: ScalarStyleContext, style: ScalarStyle): boolean =>
  (allowedStylesMask & (1 << style)) !== 0

const preferredQuote = (context: ScalarStyleContext): ScalarStyle =>
  context.presenterOptions.quoteStyle === 'single' && allows(context, singleQuoted)
    ? singleQuoted
    : doubleQuoted

const applyQuoteFlowKeysOption: ScalarStyleRule = (context) => {
  const { presenterOptions, isKey, flowOnly, style } = context
  if (presenterOptions.quoteFlowKeys && isKey && flowOnly && style === plain) context.style = doubleQuoted
}

const doubleQuoteForInvisibles: ScalarStyleRule = (context) => {
  const invisible = /[\t\x7f-\xa0\u2028\u2029\ufeff\ufffe\uffff]/
  if (context.style === plain && invisible.test(context.node.value)) context.style = doubleQuoted
}

const doubleQuoteWhitespaceOnly: ScalarStyleRule = (context) => {
  if (context.style === plain && /^\s+$/.test(context.node.value)) context.style = doubleQuoted
}

const applyForceQuotesOption: ScalarStyleRule = (context) => {
  const { presenterOptions, node, isKey, style } = context
  if (!presenterOptions.forceQuotes || style !== plain || isKey) return
  // Quotes would turn a value such as a plain number into text, so only the schema's default
  // scalar tag is forced.
  if (node.tag !== presenterOptions.schema.defaultScalarTag.tagName) return
  context.style = node.value.includes('\n') ? doubleQuoted : preferredQuote(context)
}

const tryLongOrMultilineAsBlock: ScalarStyleRule = (context) => {
  const { node, isKey, style, shiftOfContent } = context
  if (style !== plain || isKey) return
  const isMultiline = node.value.includes('\n')
  // The bit of `literal` answers for `folded` too, since `allowedStyles` sets both together.
  if (!allows(context, literal)) {
    if (isMultiline) context.style = doubleQuoted
    return
  }
  const width = usableWidth(context.presenterOptions.lineWidth, shiftOfContent)
  // A line counts as long only if it can be folded: it has a space with a non-blank behind it and
  // does not begin with a space. One long word stays as it is.
  const isLong = node.value
    .split('\n')
    .some((line) => line.length > width && !line.startsWith(' ') && / [^ \t]/.test(line))
  if (isLong) context.style = folded
  else if (isMultiline) context.style = literal
}

const quoteInvalidPlain: ScalarStyleRule = (context) => {
  if (context.style === plain && !allows(context, plain)) context.style = preferredQuote(context)
}

const fallbackToDoubleQuoted: ScalarStyleRule = (context) => {
  if (!allows(context, context.style)) context.style = doubleQuoted
}

/** Applied in this order. */
export const scalarStyleRules: ScalarStyleRule[] = [
  applyQuoteFlowKeysOption,
  doubleQuoteForInvisibles,
  doubleQuoteWhitespaceOnly,
  applyForceQuotesOption,
  tryLongOrMultilineAsBlock,
  quoteInvalidPlain,
  fallbackToDoubleQuoted,
]

/** The longest line of a block text; deep nesting does not squeeze it to nothing. */
export const usableWidth = (lineWidth: number, shift: number): number =>
  lineWidth === -1 ? Number.POSITIVE_INFINITY : Math.max(lineWidth - shift, Math.min(lineWidth, 40))

/**
 * Refuses text that would read as syntax or lose its ends: empty text, opening indicators, `: `, `
 * #`, outer blanks and document markers. `a:b` and `a#b` pass.
 */
const notPlain =
  /^$|^[ \t,[\]{}#&*!|>'"%@`]|^[?:-](?:[ \t]|$)|:(?:[ \t]|$)|[ \t]#|[ \t]$|^(?:---|\.\.\.)(?:[ \t]|$)/
const notPrintable = /[^\t\n\x20-\x7e\x85\xa0-\ud7ff\ue000-\ufefe\uff00-\ufffd\u{10000}-\u{10ffff}]/u
/**
 * The line feed is not among the accepted characters, so multi-line text never gets single quotes.
 */
const notSingleQuoted = /[^\t\x20-\ud7ff\ue000-\uffff\u{10000}-\u{10ffff}]/u

/** The styles in which the text reads back as the same value. */
export function allowedStyles(
  node: ScalarNode,
  schema: YamlSchema,
  isKey: boolean,
  flowOnly: boolean,
): number {
  const { value, tag, tagged } = node
  const isPrintable = !notPrintable.test(value)
  // Untagged text must also resolve to the node's own tag. If the schema reads `true` as a
  // boolean, the string `true` cannot be plain; an explicit tag lifts this condition.
  const isPlain =
    isPrintable &&
    !value.includes('\n') &&
    !notPlain.test(value) &&
    !(flowOnly && /[,[\]{}]/.test(value)) &&
    (tagged || resolvePlain(value, schema).type.tagName === tag)
  const isBlock = isPrintable && !isKey && !flowOnly
  return (
    (isPlain ? 1 << plain : 0) |
    (notSingleQuoted.test(value) ? 0 : 1 << singleQuoted) |
    (1 << doubleQuoted) |
    (isBlock ? (1 << literal) | (1 << folded) : 0)
  )
}
