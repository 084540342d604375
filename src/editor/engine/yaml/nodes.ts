import type { CollectionStyle, Directive, ScalarStyle } from './events'

/** Whole lines and line ends, each from its "#" on; an empty text stands for a blank line. */
export interface NodeComments {
  before?: string[]
  /** Behind the node, or behind the key whose value it is. */
  inline?: string
  /** Behind a collection's last entry. */
  after?: string[]
}

interface NodeProperties {
  tag: string
  /** Whether the tag is written. */
  tagged: boolean
  anchor?: string
  comments?: NodeComments
}

export interface ScalarNode extends NodeProperties {
  kind: 'scalar'
  value: string
  style: ScalarStyle
  /** How the text is spelled: to be written as it stands. */
  source?: string | BlockText
}

export interface BlockText {
  indicator: '|' | '>'
  chomping: '' | '-' | '+'
  /** Without the indentation. */
  lines: string[]
}

export interface SequenceNode extends NodeProperties {
  kind: 'sequence'
  style: CollectionStyle
  items: YamlNode[]
}

export interface MappingNode extends NodeProperties {
  kind: 'mapping'
  style: CollectionStyle
  items: { key: YamlNode; value: YamlNode }[]
}

export interface AliasNode {
  kind: 'alias'
  anchor: string
  comments?: NodeComments
}

export type YamlNode = ScalarNode | SequenceNode | MappingNode | AliasNode

export interface YamlDocument {
  contents?: YamlNode
  directives: Directive[]
  explicitStart: boolean
  explicitEnd: boolean
}

export const skipChildren = Symbol('skip')

/** Calls `visitor` with each node, depth first; it may answer that the node's children are to be left out. */
export function visit(node: YamlNode, visitor: (node: YamlNode, depth: number) => unknown, depth = 0): void {
  if (visitor(node, depth) === skipChildren || node.kind === 'scalar' || node.kind === 'alias') return
  const children =
    node.kind === 'sequence' ? node.items : node.items.flatMap(({ key, value }) => [key, value])
  for (const child of children) visit(child, visitor, depth + 1)
}
