import { type CommentRange, chomping, collectionStyle, type ScalarEvent, scalarStyle } from './events'
import type { BlockText, MappingNode, ScalarNode, SequenceNode, YamlNode } from './nodes'
import type { SourceAlias, SourceMapping, SourceNode, SourceScalar, SourceSequence } from './source-tree'
import { coreSchema, resolvePlain, str } from './tag-types'

/**
 * A document as nodes to be written afresh in block style. Plain texts and numbers keep their spelling; each comment
 * and blank line goes with the entry that it stands at. The input has line feeds only.
 */
export function commentedTree(
  input: string,
  root: SourceMapping | SourceSequence,
  comments: CommentRange[],
): YamlNode {
  let next = 0
  /** Where the last content ended. */
  let lastEnd = 0

  const lineStart = (offset: number) => (offset === 0 ? 0 : input.lastIndexOf('\n', offset - 1) + 1)

  const isBelowBlankLine = (offset: number): boolean => {
    const start = lineStart(offset)
    if (start === 0 || !/^[\s?-]*$/.test(input.slice(start, offset))) return false
    return input.slice(lineStart(start - 1), start).trim() === ''
  }

  const takeNext = (): string => {
    const { start, end } = comments[next++]!
    return input.slice(start, end).trimEnd()
  }

  const takeUpTo = (offset: number): string[] => {
    const taken: string[] = []
    while (next < comments.length && comments[next]!.start < offset) taken.push(takeNext())
    return taken
  }

  /** A comment on the line where the last content ended. */
  const takeBehind = (limit = input.length): string[] => {
    const comment = comments[next]
    const isBehind =
      comment && comment.start < limit && lastEnd > 0 && !input.slice(lastEnd, comment.start).includes('\n')
    return isBehind ? [takeNext()] : []
  }

  /** Comments on lines of their own, with the blank lines above them. */
  const takeLines = (belongs: (comment: CommentRange) => boolean, isFirst = false): string[] => {
    const lines: string[] = []
    for (let comment = comments[next]; comment && belongs(comment); comment = comments[next]) {
      if (isBelowBlankLine(comment.start) && !(isFirst && lines.length === 0)) lines.push('')
      lines.push(takeNext())
    }
    return lines
  }

  const takeAbove = (entry: SourceNode, isFirst: boolean): string[] => {
    const offset = Math.max(lastEnd, lineOrStart(entry))
    const lines = takeLines(({ start }) => start < offset, isFirst)
    if (isBelowBlankLine(offset) && !(isFirst && lines.length === 0)) lines.push('')
    return lines
  }

  /** The content of a block text starts below the line of its header. */
  const lineOrStart = (node: SourceNode): number => {
    const start = startOf(node)
    return isBlockText(node) && input[start - 1] === '\n' ? lineStart(start - 1) : start
  }

  const convertLeaf = (node: SourceScalar | SourceAlias): YamlNode => {
    const inline = takeUpTo(startOf(node))
    lastEnd = Math.max(lastEnd, endOf(node))
    if (!isBlockText(node)) inline.push(...takeBehind())
    return withInline(bare(input, node), inline)
  }

  /** `outerColumn`: where the entries of the collection around this one stand. */
  const convertCollection = (node: SourceMapping | SourceSequence, outerColumn: number): YamlNode => {
    const { style, start, anchorEnd, tagEnd } = node.event
    const isFlow = style === collectionStyle.flow
    const inline = isFlow ? takeUpTo(start) : []
    lastEnd = Math.max(lastEnd, anchorEnd, tagEnd)
    if (!isFlow) inline.push(...takeBehind(start))

    const collection = emptied(node)
    const column = start - lineStart(start)
    if (node.kind === 'sequence') {
      const items = node.items.map((item, index) => {
        const before = takeAbove(item, index === 0)
        return asItem(convert(item, column), before)
      })
      ;(collection as SequenceNode).items = items
    } else {
      const items = node.items.map(({ key, value }, index) => {
        const before = takeAbove(key, index === 0)
        colonAfterKey.lastIndex = endOf(key)
        lastEnd = Math.max(lastEnd, colonAfterKey.test(input) ? colonAfterKey.lastIndex : endOf(key))
        return { key: withBefore(bare(input, key), before), value: withoutNull(convert(value, column)) }
      })
      ;(collection as MappingNode).items = items
    }

    if (isFlow) {
      const rest = takeUpTo(node.end)
      lastEnd = node.end
      if (node.items.length === 0) inline.push(...rest)
      else collection.comments = { after: rest }
      inline.push(...takeBehind())
    } else {
      const isInside = ({ start }: CommentRange) => start < node.end && start - lineStart(start) > outerColumn
      const after = takeLines(isInside)
      collection.comments = { after }
    }
    return withInline(collection, inline)
  }

  const convert = (node: SourceNode, outerColumn: number): YamlNode =>
    node.kind === 'scalar' || node.kind === 'alias' ? convertLeaf(node) : convertCollection(node, outerColumn)

  const contents = convertCollection(root, -1)
  // Below a root in brackets.
  const rest = takeLines(() => true)
  return {
    ...contents,
    comments: { ...contents.comments, after: [...(contents.comments?.after ?? []), ...rest] },
  }
}

const isBlockText = (node: SourceNode): boolean =>
  node.kind === 'scalar' && node.event.style >= scalarStyle.literal

/** -1 for an empty node. */
function startOf(node: SourceNode): number {
  if (node.kind === 'alias') return node.offset
  const { start, anchorStart, tagStart } = node.event
  if (isBlockText(node)) return start
  const isQuoted = node.kind === 'scalar' && node.event.style !== scalarStyle.plain
  const starts = [isQuoted ? start - 1 : start, anchorStart, tagStart].filter((offset) => offset !== -1)
  return starts.length === 0 ? -1 : Math.min(...starts)
}

function endOf(node: SourceNode): number {
  if (node.kind === 'alias') return node.offset + 1 + node.name.length
  if (node.kind !== 'scalar') return node.end
  const { end, style, anchorEnd, tagEnd } = node.event
  const isQuoted = style === scalarStyle.singleQuoted || style === scalarStyle.doubleQuoted
  return Math.max(isQuoted ? end + 1 : end, anchorEnd, tagEnd)
}

/** The node without comments. */
function bare(input: string, node: SourceNode): YamlNode {
  switch (node.kind) {
    case 'alias':
      return { kind: 'alias', anchor: node.name }
    case 'scalar':
      return bareScalar(input, node)
    case 'sequence':
      return { ...emptied(node), items: node.items.map((item) => bare(input, item)) } as SequenceNode
    case 'mapping': {
      const items = node.items.map(({ key, value }) => ({ key: bare(input, key), value: bare(input, value) }))
      return { ...emptied(node), items } as MappingNode
    }
  }
}

function bareScalar(input: string, { event, text, tag, anchor }: SourceScalar): ScalarNode {
  const isPlain = event.style === scalarStyle.plain
  const type = isPlain && tag === undefined ? resolvePlain(text, coreSchema).type : str
  const isNull = type.tagName === nullTag
  const isBlock = event.style === scalarStyle.literal || event.style === scalarStyle.folded
  return {
    kind: 'scalar',
    tag: tag ?? type.tagName,
    tagged: tag !== undefined,
    anchor,
    value: isNull ? 'null' : text,
    style: scalarStyle.plain,
    source: isBlock ? blockText(input, event) : isPlain && event.simple && !isNull ? text : undefined,
  }
}

function blockText(
  input: string,
  { start, end, style, chomping: chomp, blockIndent }: ScalarEvent,
): BlockText {
  const source = input.slice(start, end)
  const content = source.endsWith('\n') ? source.slice(0, -1) : source
  const lines =
    source === ''
      ? []
      : content.split('\n').map((line) => (blockIndent === -1 ? '' : line.slice(blockIndent)))
  if (chomp !== chomping.keep) while (lines.at(-1) === '') lines.pop()
  return {
    indicator: style === scalarStyle.literal ? '|' : '>',
    chomping: chomp === chomping.keep ? '+' : chomp === chomping.strip ? '-' : '',
    lines,
  }
}

const nullTag = 'tag:yaml.org,2002:null'

/** On a line of its own when the key has a "?" before it. */
const colonAfterKey = /(?:\s|#.*)*:/y

/** A key without a value says it all. */
const withoutNull = (node: YamlNode): YamlNode =>
  node.kind === 'scalar' && node.tag === nullTag && !node.tagged ? { ...node, source: '' } : node

const emptied = ({ kind, tag, anchor }: SourceMapping | SourceSequence): MappingNode | SequenceNode => ({
  kind,
  tag: tag ?? `tag:yaml.org,2002:${kind === 'mapping' ? 'map' : 'seq'}`,
  tagged: tag !== undefined,
  anchor,
  style: collectionStyle.block,
  items: [],
})

const withInline = (node: YamlNode, comments: string[]): YamlNode =>
  comments.length === 0 ? node : { ...node, comments: { ...node.comments, inline: comments.join(' ') } }

const withBefore = (node: YamlNode, before: string[]): YamlNode => ({
  ...node,
  comments: { ...node.comments, before },
})

/** Behind the dash of a list is no place for comments: those of the item's first line go above it. */
function asItem(node: YamlNode, before: string[]): YamlNode {
  const isFilled = (node.kind === 'sequence' || node.kind === 'mapping') && node.items.length > 0
  if (!isFilled || node.anchor !== undefined || node.tagged) return withBefore(node, before)
  const { inline, after } = node.comments ?? {}
  const entry = node.items[0]!
  const first = 'key' in entry ? entry.key : entry
  const above = [...before, ...(inline === undefined ? [] : [inline]), ...(first.comments?.before ?? [])]
  first.comments = { ...first.comments, before: [] }
  return { ...node, comments: { before: above, after } }
}
