/*
 * Rebuilds a parsed source subtree as nodes for the presenter, in block style throughout.
 * Sequences and mappings recurse through `spelledNode`, while scalars carry their spelling along
 * in `source`. `input` must be the text that the events' offsets were taken from, because block
 * texts are sliced out of it again.
 */
import { chomping, collectionStyle, type ScalarEvent, scalarStyle } from './events'
import type { BlockText, MappingNode, ScalarNode, SequenceNode, YamlNode } from './nodes'
import type { SourceMapping, SourceNode, SourceScalar, SourceSequence } from './source-tree'
import { coreSchema, resolvePlain, str } from './tag-types'

const nullTag = 'tag:yaml.org,2002:null'

/** A node of the source to be written again in block style; plain texts, numbers and block texts keep their spelling. */
export function spelledNode(input: string, node: SourceNode): YamlNode {
  switch (node.kind) {
    case 'alias':
      return { kind: 'alias', anchor: node.name }
    case 'scalar':
      return spelledScalar(input, node)
    case 'sequence':
      return { ...emptySequence(node), items: node.items.map((item) => spelledNode(input, item)) }
    case 'mapping': {
      const items = node.items.map(({ key, value }) => ({
        key: spelledNode(input, key),
        value: spelledNode(input, value),
      }))
      return { ...emptyMapping(node), items }
    }
  }
}

/**
 * `tagged` tells a written tag from a filled-in one: a list without a tag gets
 * `tag:yaml.org,2002:seq` and `tagged: false`.
 */
const properties = ({ tag, anchor }: SourceMapping | SourceSequence, type: string) => ({
  tag: tag ?? `tag:yaml.org,2002:${type}`,
  tagged: tag !== undefined,
  anchor,
  style: collectionStyle.block,
})

export const emptySequence = (node: SourceSequence): SequenceNode => ({
  kind: 'sequence',
  ...properties(node, 'seq'),
  items: [],
})

export const emptyMapping = (node: SourceMapping): MappingNode => ({
  kind: 'mapping',
  ...properties(node, 'map'),
  items: [],
})

/**
 * Only an untagged plain text is resolved: `12` becomes an int with source `12`, but a quoted "12"
 * stays a string without a source, which leaves its style to the writer. `~` becomes `null`, also
 * without a source.
 */
function spelledScalar(input: string, { event, text, tag, anchor }: SourceScalar): ScalarNode {
  const isPlain = event.style === scalarStyle.plain
  const type = isPlain && tag === undefined ? resolvePlain(text, coreSchema).type : str
  const isNull = type.tagName === nullTag
  return {
    kind: 'scalar',
    tag: tag ?? type.tagName,
    tagged: tag !== undefined,
    anchor,
    value: isNull ? 'null' : text,
    style: scalarStyle.plain,
    source: isBlockText(event)
      ? blockText(input, event)
      : isPlain && event.simple && !isNull
        ? text
        : undefined,
  }
}

/** As the value of a key, null needs no word. */
export function leaveOutNull(value: YamlNode): void {
  // An empty `source` is written as it stands outside brackets. A null with a written tag keeps
  // its word.
  if (value.kind === 'scalar' && value.tag === nullTag && !value.tagged) value.source = ''
}

export const isBlockText = ({ style }: ScalarEvent): boolean =>
  style === scalarStyle.literal || style === scalarStyle.folded

function blockText(input: string, event: ScalarEvent): BlockText {
  const { start, end, style, blockIndent } = event
  const source = input.slice(start, end)
  // The last line break ends a line and starts none, so it goes before the split. With
  // `blockIndent` 2, "  a\n  b\n" gives `a` and `b`.
  const lines = (source.endsWith('\n') ? source.slice(0, -1) : source)
    .split('\n')
    .map((line) => (blockIndent === -1 ? '' : line.slice(blockIndent)))
  const keepsBreaks = event.chomping === chomping.keep
  // Trailing empty lines are content only under `+`. An empty source splits into one empty line,
  // which would count as a break, so it is dropped there too.
  if (!keepsBreaks || source === '') while (lines.at(-1) === '') lines.pop()
  return {
    indicator: style === scalarStyle.literal ? '|' : '>',
    chomping: keepsBreaks ? '+' : event.chomping === chomping.strip ? '-' : '',
    lines,
  }
}
