import type { ThemeRegistrationRaw } from 'shiki/core'

/** What a piece of code is, and the style variable that paints it: in editors, documentation, cards and answers alike. */
export const codeColours = {
  plain: 'text-primary',
  key: 'accent',
  string: 'success',
  special: 'teal',
  number: 'secret',
  keyword: 'dynamic',
  name: 'accent-blue',
  punctuation: 'text-secondary',
  comment: 'text-tertiary',
  wrong: 'danger',
} as const

type Piece = keyof typeof codeColours

/** By the scopes of the grammars. Of several that fit, the longest counts, and of equal ones the last. */
const scopes: [Piece, string[]][] = [
  ['punctuation', ['punctuation', 'keyword.operator', 'meta.brace']],
  ['string', ['string', 'punctuation.definition.string', 'markup.inserted', 'markup.inline.raw']],
  ['special', ['constant.character', 'string.regexp', 'entity.name.tag', 'entity.name.namespace']],
  ['number', ['constant.numeric', 'constant.other', 'keyword.other.unit', 'variable.other.normal.shell']],
  ['number', ['punctuation.definition.variable', 'variable.other.php', 'variable.other.constant']],
  ['keyword', ['keyword', 'storage', 'constant.language', 'variable.language']],
  ['keyword', ['keyword.operator.new', 'keyword.operator.expression', 'keyword.operator.word']],
  ['name', ['entity.name.function', 'support.function', 'entity.other.attribute-name']],
  ['name', ['entity.name.type', 'entity.name.class', 'support.type', 'support.class', 'storage.type.java']],
  ['key', ['support.type.property-name', 'entity.name.tag.yaml', 'meta.object-literal.key']],
  ['key', ['support.type.property-name punctuation', 'markup.heading', 'keyword.other.definition.ini']],
  ['comment', ['comment', 'punctuation.definition.comment']],
  ['wrong', ['invalid', 'markup.deleted']],
]

const paint = (piece: Piece) => `var(--color-${codeColours[piece]})`

/** Its colours follow the theme by themselves: a change of that highlights nothing anew. */
export const codeTheme: ThemeRegistrationRaw = {
  name: 'korrindal',
  fg: paint('plain'),
  bg: 'var(--color-surface)',
  settings: scopes.map(([piece, scope]) => ({ scope, settings: { foreground: paint(piece) } })),
}
