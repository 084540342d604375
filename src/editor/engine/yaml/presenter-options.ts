import type { ScalarStyle } from './events'
import type { ScalarNode } from './nodes'
import type { YamlSchema } from './tag-types'

/** One scalar that is being written; the rules change `style` in turn. */
export interface ScalarStyleContext {
  presenterOptions: PresenterOptions
  node: ScalarNode
  isKey: boolean
  /** Inside a flow collection, where no block text can stand. */
  flowOnly: boolean
  style: ScalarStyle
  /** Bit n is set when style n can write the text. */
  allowedStylesMask: number
  /** The column at which the content of a block text starts. */
  shiftOfContent: number
}

export type ScalarStyleRule = (context: ScalarStyleContext) => void

export interface PresenterOptions {
  /** Decides whether a plain text would read back as something else. */
  schema: YamlSchema
  /** Spaces per nesting level. */
  indent: number
  /** Lists stand at the column of the key that holds them. */
  seqNoIndent: boolean
  /** A collection in a list begins on the line of its "-". */
  seqInlineFirst: boolean
  /** -1: never fold. */
  lineWidth: number
  flowBracketPadding: boolean
  flowSkipCommaSpace: boolean
  /** Also quotes the keys: `{a:1}` would be one text. */
  flowSkipColonSpace: boolean
  quoteFlowKeys: boolean
  /** Any other value prefers double quotes. */
  quoteStyle: 'single' | 'double'
  forceQuotes: boolean
  scalarStyleRules: ScalarStyleRule[]
  tagBeforeAnchor: boolean
}
