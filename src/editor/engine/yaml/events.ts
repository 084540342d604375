// The reader's flat record of a text. All offsets are UTF-16 units; -1 stands for "none".

export const eventType = {
  documentStart: 1,
  sequenceStart: 2,
  mappingStart: 3,
  scalar: 4,
  alias: 5,
  end: 6,
} as const

export const collectionStyle = { block: 1, flow: 2 } as const
export type CollectionStyle = (typeof collectionStyle)[keyof typeof collectionStyle]

export const scalarStyle = { plain: 1, singleQuoted: 2, doubleQuoted: 3, literal: 4, folded: 5 } as const
export type ScalarStyle = (typeof scalarStyle)[keyof typeof scalarStyle]

/** What a block scalar does with its last line breaks. */
export const chomping = { clip: 1, strip: 2, keep: 3 } as const
export type Chomping = (typeof chomping)[keyof typeof chomping]

export interface NodeProperties {
  /** The name after "&". */
  anchorStart: number
  anchorEnd: number
  /** The tag with its "!". */
  tagStart: number
  tagEnd: number
}

export interface Directive {
  name: string
  parameters: string[]
  offset: number
}

export interface DocumentStartEvent {
  type: typeof eventType.documentStart
  explicitStart: boolean
  explicitEnd: boolean
  directives: Directive[]
}

export interface CollectionStartEvent extends NodeProperties {
  type: typeof eventType.sequenceStart | typeof eventType.mappingStart
  start: number
  style: CollectionStyle
}

export interface ScalarEvent extends NodeProperties {
  type: typeof eventType.scalar
  /** The content without quotes or block header; -1 for an empty node. */
  start: number
  end: number
  style: ScalarStyle
  chomping: Chomping
  /** The indentation of a block scalar's content; -1 without a content line. */
  blockIndent: number
  /** The value is the source range as it stands. */
  simple: boolean
}

export interface AliasEvent {
  type: typeof eventType.alias
  anchorStart: number
  anchorEnd: number
}

/** Closes the innermost open document, sequence or mapping. */
export interface EndEvent {
  type: typeof eventType.end
  /** Behind the closing bracket of a flow collection; else where the next content begins. */
  position: number
}

export type YamlEvent = DocumentStartEvent | CollectionStartEvent | ScalarEvent | AliasEvent | EndEvent

/** A comment from its "#" to the end of its line. */
export interface CommentRange {
  start: number
  end: number
}
