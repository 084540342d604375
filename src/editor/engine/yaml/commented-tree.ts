/*
 * Rebuilds a parsed document as nodes for writing and hangs each comment on one of them. The walk
 * goes through the source tree in text order while `next` moves through the comment list and
 * `lastEnd` through the text, so the comments must be sorted by offset and the order of the calls
 * decides who gets a comment. Entries take what stands above them, leaves and collections what
 * stands beside or behind them, and what is left goes below the root.
 */
import { type CommentRange, collectionStyle, scalarStyle } from './events'
import type { NodeComments, YamlNode } from './nodes'
import type { SourceAlias, SourceMapping, SourceNode, SourceScalar, SourceSequence } from './source-tree'
import { emptyMapping, emptySequence, isBlockText, leaveOutNull, spelledNode } from './spelled-node'

/**
 * A document as nodes to be written afresh: each comment and blank line goes with the entry that it stands at. The
 * input has line feeds only.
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
    // Only spaces, dashes and question marks may stand before the offset, so an entry further
    // along a line does not count as below a blank line.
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

  /** A comment behind the last content. */
  const takeBehind = (): string[] => {
    const comment = comments[next]
    // The pattern allows no line break, so the comment is on the line where the last content
    // ended; a comma may stand between.
    const isBehind = comment && lastEnd > 0 && /^[ \t,]*$/.test(input.slice(lastEnd, comment.start))
    return isBehind ? [takeNext()] : []
  }

  /** Comments on lines of their own, with the blank lines above them. */
  const takeLines = (belongs: (comment: CommentRange) => boolean, isFirst = false): string[] => {
    const lines: string[] = []
    for (let comment = comments[next]; comment && belongs(comment); comment = comments[next]) {
      // Blank lines above the first comment of a first entry are dropped.
      if (isBelowBlankLine(comment.start) && !(isFirst && lines.length === 0)) lines.push('')
      lines.push(takeNext())
    }
    return lines
  }

  const takeAbove = (entry: SourceNode, isFirst: boolean): string[] => {
    // An empty node has -1 as its start; the end of the last content then marks the place.
    const offset = Math.max(lastEnd, lineOrStart(entry))
    const lines = takeLines(({ start }) => start < offset, isFirst)
    if (isBelowBlankLine(offset) && !(isFirst && lines.length === 0)) lines.push('')
    return lines
  }

  /** The content of a block text starts below the line of its header. */
  const lineOrStart = (node: SourceNode): number => {
    const start = startOf(node)
    // Without the step up to the header's line, a comment on that line would be taken for one
    // above the entry.
    const isBelowHeader = node.kind === 'scalar' && isBlockText(node.event) && input[start - 1] === '\n'
    return isBelowHeader ? lineStart(start - 1) : start
  }

  const convertLeaf = (node: SourceScalar | SourceAlias): YamlNode => {
    const inline = takeUpTo(startOf(node))
    lastEnd = Math.max(lastEnd, endOf(node))
    // A comment on the header line of a block text stands before its content, so `takeUpTo` has
    // already taken it.
    if (node.kind === 'alias' || !isBlockText(node.event)) inline.push(...takeBehind())
    return commented(spelledNode(input, node), { inline })
  }

  const convertSequence = (node: SourceSequence): YamlNode => {
    const column = node.event.start - lineStart(node.event.start)
    const sequence = emptySequence(node)
    for (const item of node.items) {
      const before = takeAbove(item, sequence.items.length === 0)
      sequence.items.push(commentedItem(convert(item, column), before))
    }
    return sequence
  }

  const convertMapping = (node: SourceMapping): YamlNode => {
    const column = node.event.start - lineStart(node.event.start)
    const mapping = emptyMapping(node)
    for (const { key, value } of node.items) {
      const before = takeAbove(key, mapping.items.length === 0)
      colonBehindKey.lastIndex = endOf(key)
      // Moves past the colon, so that a comment right behind `key:` counts as behind the last
      // content and goes to the value. The sticky pattern matches only at `lastIndex`, which must
      // be set before each test.
      lastEnd = Math.max(lastEnd, colonBehindKey.test(input) ? colonBehindKey.lastIndex : endOf(key))
      const pair = { key: commented(spelledNode(input, key), { before }), value: convert(value, column) }
      leaveOutNull(pair.value)
      mapping.items.push(pair)
    }
    return mapping
  }

  /** `outerColumn`: where the entries of the collection around this node stand. */
  const convert = (node: SourceNode, outerColumn: number): YamlNode => {
    if (node.kind === 'scalar' || node.kind === 'alias') return convertLeaf(node)
    const { style, start, anchorEnd, tagEnd } = node.event
    const isFlow = style === collectionStyle.flow
    const inline = isFlow ? takeUpTo(start) : []
    lastEnd = Math.max(lastEnd, anchorEnd, tagEnd)
    // This takes a comment behind the key's colon or behind an anchor or tag, before the first
    // entry could claim it as one above itself.
    if (!isFlow) inline.push(...takeBehind())

    const collection = node.kind === 'sequence' ? convertSequence(node) : convertMapping(node)

    if (!isFlow) {
      // The column decides who owns a trailing comment. With the outer entries at column 0, a
      // comment at column 2 stays with this collection, while one at column 0 is left for the next
      // outer entry.
      const after = takeLines(
        (comment) => comment.start < node.end && comment.start - lineStart(comment.start) > outerColumn,
      )
      return commented(collection, { inline, after })
    }
    const rest = takeUpTo(node.end)
    lastEnd = node.end
    // Without entries there is nothing for the inner comments to stand below, so they join those
    // on the collection's line.
    return node.items.length === 0
      ? commented(collection, { inline: [...inline, ...rest, ...takeBehind()] })
      : commented(collection, { inline: [...inline, ...takeBehind()], after: rest })
  }

  // With -1 as the outer column, even comments at column 0 belong to the root.
  const contents = convert(root, -1)
  // Below a root in brackets.
  const rest = takeLines(() => true)
  return commented(contents, { after: [...(contents.comments?.after ?? []), ...rest] })
}

/** -1 for an empty node. */
function startOf(node: SourceNode): number {
  if (node.kind === 'alias') return node.offset
  const { start, anchorStart, tagStart } = node.event
  if (node.kind === 'scalar' && isBlockText(node.event)) return start
  // The event of a quoted scalar starts behind the opening quote, so the quote is one earlier. An
  // absent anchor or tag has -1 and must not win the minimum.
  const isQuoted = node.kind === 'scalar' && node.event.style !== scalarStyle.plain
  const starts = [isQuoted ? start - 1 : start, anchorStart, tagStart].filter((offset) => offset !== -1)
  return starts.length === 0 ? -1 : Math.min(...starts)
}

function endOf(node: SourceNode): number {
  // One more than the name, for the asterisk.
  if (node.kind === 'alias') return node.offset + 1 + node.name.length
  if (node.kind !== 'scalar') return node.end
  const { end, style, anchorEnd, tagEnd } = node.event
  const isQuoted = style === scalarStyle.singleQuoted || style === scalarStyle.doubleQuoted
  return Math.max(isQuoted ? end + 1 : end, anchorEnd, tagEnd)
}

/** On a line of its own when the key has a "?" before it. */
const colonBehindKey = /(?:\s|#.*)*:/y

interface TakenComments {
  before?: string[]
  inline?: string[]
  after?: string[]
}

function commented(node: YamlNode, { before = [], inline = [], after = [] }: TakenComments): YamlNode {
  if (before.length + inline.length + after.length === 0) return node
  // Each kind given replaces the one the node had. To add to a kind, the caller passes the old
  // lines along, as is done for the root.
  const comments: NodeComments = { ...node.comments }
  if (before.length > 0) comments.before = before
  if (inline.length > 0) comments.inline = inline.join(' ')
  if (after.length > 0) comments.after = after
  node.comments = comments
  return node
}

/** Behind the dash of a list is no place for comments: those of an item's first line go above it. */
function commentedItem(item: YamlNode, before: string[]): YamlNode {
  const isFilled = (item.kind === 'sequence' || item.kind === 'mapping') && item.items.length > 0
  if (!isFilled || item.anchor !== undefined || item.tagged) return commented(item, { before })
  const entry = item.items[0]!
  const first = 'key' in entry ? entry.key : entry
  // Collected in the order of the text: above the item, behind its dash, above its first entry.
  // They are then cleared below, or they would be written twice.
  const above = [...before]
  if (item.comments?.inline) above.push(item.comments.inline)
  above.push(...(first.comments?.before ?? []))
  item.comments = { ...item.comments, inline: undefined }
  first.comments = { ...first.comments, before: undefined }
  return commented(item, { before: above })
}
