/*
 * Turns trees of YAML nodes into text by collecting pieces in one list that is joined at the end.
 * Block collections recurse through `writeEntries` and `writeMember`; everything else goes through
 * `inlineText` and stands behind what is already on the line. A line is left open so that a value
 * or a comment can still follow, and the next `startLine` ends it. That state is shared by the
 * methods, so the pieces must be pushed in the order of the text.
 */
import { collectionStyle } from './events'
import type { MappingNode, SequenceNode, YamlDocument, YamlNode } from './nodes'
import type { PresenterOptions } from './presenter-options'
import { writeScalar } from './write-scalar'

/** A longer key needs a "?" before it, and some readers want one before a collection. */
const longestSimpleKey = 1024

/** Writes documents as text. */
export const present = (documents: YamlDocument[], options: PresenterOptions): string =>
  new Presenter({ ...options, quoteFlowKeys: options.quoteFlowKeys || options.flowSkipColonSpace }).present(
    documents,
  )

/**
 * An empty collection is never a block, whatever its style: without entries it can only be shown
 * as `[]` or `{}`.
 */
const isBlock = (node: YamlNode): node is MappingNode | SequenceNode =>
  (node.kind === 'sequence' || node.kind === 'mapping') &&
  node.items.length > 0 &&
  node.style === collectionStyle.block

const joined = (...texts: (string | undefined)[]): string => texts.filter(Boolean).join(' ')

/**
 * `parts` is never emptied, so an instance serves a single call of `present`.
 */
class Presenter {
  private readonly parts: string[] = []
  /** Whether a line is there that the next one must end. */
  private hasLine = false
  /** A text that keeps its last line breaks has just ended: a blank line would become part of it. */
  private afterKeptBreaks = false

  constructor(private readonly options: PresenterOptions) {}

  present(documents: YamlDocument[]): string {
    let isClosed = true
    for (const { contents, directives, explicitStart, explicitEnd } of documents) {
      for (const { name, parameters } of directives) {
        this.parts.push(`%${[name, ...parameters].join(' ')}\n`)
      }
      // Directives need the "---" that ends them, and so does a document whose predecessor was not
      // closed by "...", or the two would run together.
      this.hasLine = explicitStart || directives.length > 0 || !isClosed
      if (this.hasLine) this.parts.push('---')
      if (contents && isBlock(contents)) {
        const start = joined(this.propertiesOf(contents), contents.comments?.inline)
        // Without a "---" the properties get a line of their own: in front of the first key, an
        // anchor would belong to that key.
        if (start && this.hasLine) this.parts.push(` ${start}`)
        else if (start) this.startLine(0, start)
        this.writeEntries(contents, 0)
      } else if (contents) {
        const text = this.inlineText(contents, this.options.indent)
        this.parts.push(this.hasLine && text ? ` ${text}` : text)
      }
      if (contents || this.hasLine) this.parts.push('\n')
      if (explicitEnd) this.parts.push('...\n')
      isClosed = explicitEnd
    }
    return this.parts.join('')
  }

  private startLine(column: number, text: string): void {
    this.parts.push(this.hasLine ? '\n' : '', ' '.repeat(column), text)
    this.hasLine = true
    this.afterKeptBreaks = false
  }

  private writeComments(comments: string[] = [], column: number): void {
    for (const comment of comments) {
      // A lone break ends the open line but leaves `hasLine` set, so the break of the next
      // `startLine` makes the blank line.
      if (comment !== '') this.startLine(column, comment)
      else if (!this.afterKeptBreaks) this.parts.push('\n')
    }
  }

  /** `isCompact`: the first entry stands behind the dash of the list around. */
  private writeEntries(node: MappingNode | SequenceNode, column: number, isCompact = false): void {
    node.items.forEach((entry, index) => {
      // Nodes have no `key`, so its presence tells a mapping's pair from a list's item.
      const isPair = 'key' in entry
      const text = isPair ? this.keyText(entry.key, column) : '-'
      if (index === 0 && isCompact) this.parts.push(` ${text}`)
      else {
        this.writeComments((isPair ? entry.key : entry).comments?.before, column)
        this.startLine(column, text)
      }
      this.writeMember(isPair ? entry.value : entry, column, !isPair)
    })
    this.writeComments(node.comments?.after, column)
  }

  private keyText(key: YamlNode, column: number): string {
    const text = this.flowText(key, true)
    const isSimple = key.kind === 'scalar' || key.kind === 'alias'
    // The colon goes to the next line at the key's own column, as in `? [a, b]` with `: 1` below.
    if (!isSimple || text.length > longestSimpleKey) return `? ${text}\n${' '.repeat(column)}:`
    // A colon could belong to the name of an alias, an anchor or a tag.
    const endsWithName = key.kind === 'alias' || text === this.propertiesOf(key)
    return endsWithName ? `${text} :` : `${text}:`
  }

  /** What follows a key's colon or an item's dash. */
  private writeMember(node: YamlNode, column: number, isItem: boolean): void {
    if (!isBlock(node)) {
      const text = this.inlineText(node, column + this.options.indent)
      // An empty text adds nothing, not even the blank, so the line ends at the colon or dash.
      if (text) this.parts.push(` ${text}`)
      return
    }
    const { indent, seqNoIndent, seqInlineFirst } = this.options
    const start = joined(this.propertiesOf(node), node.comments?.inline)
    // Only a list below a key can keep that key's column. Within another list its dashes would
    // read as items of the outer one.
    const staysAtColumn = seqNoIndent && !isItem && node.kind === 'sequence'
    if (start) this.parts.push(` ${start}`)
    // Behind "- " the content starts two columns on, whatever `indent` is, and the later entries
    // must line up with the first: with the dash at 2, the keys stand at 4. An anchor, a tag or a
    // comment behind the dash rules this form out.
    if (isItem && seqInlineFirst && start === '') this.writeEntries(node, column + 2, true)
    else this.writeEntries(node, staysAtColumn ? column : column + indent)
  }

  /** A scalar, an alias or a collection in brackets, its comment included. */
  private inlineText(node: YamlNode, contentColumn: number): string {
    const comment = node.comments?.inline
    if (node.kind !== 'scalar') return joined(this.flowText(node, false), comment)
    const { first, further, keepsBreaks } = writeScalar(node, this.options, { contentColumn })
    this.afterKeptBreaks = keepsBreaks
    // The comment belongs on the first line, behind a header such as `|`; after `further` it would
    // end up in or below the text.
    return joined(this.propertiesOf(node), first, comment) + further
  }

  /** A node on one line. */
  private flowText(node: YamlNode, isKey: boolean, isInFlow = !isKey): string {
    if (node.kind === 'alias') return `*${node.anchor}`
    const properties = this.propertiesOf(node)
    if (node.kind === 'scalar') {
      return joined(properties, writeScalar(node, this.options, { isKey, isInFlow }).first)
    }
    const { flowSkipCommaSpace, flowSkipColonSpace, flowBracketPadding } = this.options
    const entries = node.items.map((entry) => {
      if (!('key' in entry)) return this.flowText(entry, false)
      const separator = entry.key.kind === 'alias' ? ' :' : ':'
      const value = this.flowText(entry.value, false)
      // A key in brackets has to say that it is in flow, since `isInFlow` is false by default for
      // keys, as `keyText` needs it.
      return `${this.flowText(entry.key, true, true)}${separator}${flowSkipColonSpace ? '' : ' '}${value}`
    })
    const padding = flowBracketPadding && entries.length > 0 ? ' ' : ''
    const content = padding + entries.join(flowSkipCommaSpace ? ',' : ', ') + padding
    return joined(properties, node.kind === 'sequence' ? `[${content}]` : `{${content}}`)
  }

  private propertiesOf(node: YamlNode): string {
    if (node.kind === 'alias') return ''
    const anchor = node.anchor === undefined ? '' : `&${node.anchor}`
    const tag = node.tagged ? tagText(node.tag) : ''
    return this.options.tagBeforeAnchor ? joined(tag, anchor) : joined(anchor, tag)
  }
}

/**
 * Shortens `tag:yaml.org,2002:int` to `!!int`, keeps a local tag such as `!a`, and writes any
 * other in full between `!<` and `>`.
 */
function tagText(tag: string): string {
  const standard = 'tag:yaml.org,2002:'
  if (tag.startsWith(standard)) return `!!${encodeURI(tag.slice(standard.length))}`
  return tag.startsWith('!') ? encodeURI(tag) : `!<${encodeURI(tag)}>`
}
