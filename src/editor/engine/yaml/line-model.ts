/*
 * Walks a YAML text once, line by line, and records a path for each line and a position for each
 * key it recognizes. A stack of open containers carries the state: a shallower line closes
 * containers, and a key without a value stays pending until a list or object below takes its path.
 * Lines inside block texts, open quotes and open brackets are stored but not searched for keys.
 * Containers must be closed and opened before the line is added, because scope limits count the
 * lines stored so far. Lookups by path share an index that the first of them builds.
 */
import type { DocumentPath } from '../document-path'
import { bracketDepth, opensFlow } from './flow-signs'
import {
  analyzeYamlLine,
  closesQuote,
  indentationOf,
  isBlockScalarHeader,
  openQuoteOf,
  opensBlock,
  type Quote,
  type YamlLine,
  yamlLines,
} from './line-rules'

export interface YamlLineRecord {
  /** One-based. */
  line: number
  raw: string
  /** Without comment, trimmed. */
  text: string
  indent: number
  key?: string
  value?: string
  hasColon: boolean
  isSequence: boolean
  sequenceIndex?: number
  /**
   * Also true for a line with nothing but a comment and for `---` and `...`, although `raw` is not
   * empty there.
   */
  isBlank: boolean
  /** Set inside a text that a line above began with "|", ">" or a quote: the indentation that ends it. */
  blockTextIndent?: number
  /** Set between brackets that opened on a line above: that line. */
  flowStart?: number
  /** Where a child of this line would start. */
  childIndent: number
  /**
   * Where the content behind a dash begins, 2 in `- a: 1`; the same as `indent` on lines without a
   * dash.
   */
  contentIndent: number
  /**
   * The same as `path` on lines with neither key nor dash.
   */
  parentPath: DocumentPath
  path: DocumentPath
}

/** The lines that one object or list takes. */
export interface YamlScope {
  path: DocumentPath
  parentPath: DocumentPath
  kind: 'object' | 'sequence'
  startLine: number
  /**
   * Inclusive. Blank and comment lines before the next content still count as part of the scope.
   */
  endLine: number
  indent: number
}

export interface YamlKeyNode {
  path: DocumentPath
  key: string
  line: number
  column: number
  indent: number
  value?: string
}

interface Container {
  kind: 'object' | 'sequence'
  path: DocumentPath
  indent: number
  /** False until the first line inside shows where the content stands. */
  indentResolved: boolean
  count: number
  startLine: number
  /** A key that waits for the value on the lines below. */
  pendingKey?: string
}

/** The longest text whose model is kept. */
const maxCachedLength = 524_288

/** Where the keys of a YAML text sit, told from its lines alone: it needs no successful parse. */
export class YamlLineModel {
  /**
   * Callers that ask for the same text in a row share this one object, so a change to it would
   * reach them all.
   */
  private static last: YamlLineModel | undefined

  static of(text: string): YamlLineModel {
    if (YamlLineModel.last?.text === text) return YamlLineModel.last
    const model = new YamlLineModel(text)
    if (text.length <= maxCachedLength) YamlLineModel.last = model
    return model
  }

  readonly lines: YamlLineRecord[] = []
  readonly scopes: YamlScope[] = []
  readonly nodes: YamlKeyNode[] = []
  private index: { nodes: Map<string, YamlKeyNode>; items: Map<string, YamlLineRecord> } | undefined

  /**
   * The innermost container is last. The root at the bottom is never popped, which is why `top`
   * can count on an entry.
   */
  private readonly open: Container[] = [
    { kind: 'object', path: [], indent: 0, indentResolved: false, count: 0, startLine: 1 },
  ]

  private constructor(readonly text: string) {
    let blockTextIndent: number | undefined
    let openQuote: Quote | undefined
    let flow: { start: number; indent: number; depth: number } | undefined
    for (const raw of yamlLines(text)) {
      const indent = indentationOf(raw)
      if (blockTextIndent !== undefined) {
        const isBlank = indent === raw.length
        // Blank lines belong to the text whatever their indentation. Below `- a: >-` the limit is
        // 2: a line at 4 is text, while `c: 2` at 2 ends it and is read as a key.
        if (isBlank || indent > blockTextIndent) {
          const { path } = this.top
          this.addLine({ raw, text: raw.trim(), indent, isBlank, blockTextIndent, childIndent: indent, path })
          // A quote can close on a line that is still deep enough; a block text ends by
          // indentation alone.
          if (openQuote && closesQuote(raw, openQuote)) blockTextIndent = undefined
          continue
        }
        blockTextIndent = undefined
      }
      if (flow) {
        const isBlank = indent === raw.length
        // A bracket that nobody closed yet ends where the text goes on beside it.
        if (isBlank || indent > flow.indent || /^[}\]]/.test(raw.slice(indent))) {
          const { path } = this.top
          this.addLine({ raw, indent, isBlank, flowStart: flow.start, childIndent: indent, path })
          // `a: {` starts with depth 1. A following `b: [1],` adds 0 and `c: 2 }` takes 1 away, so
          // the line after it is read for keys again.
          flow.depth += bracketDepth(raw)
          if (flow.depth <= 0) flow = undefined
          continue
        }
        flow = undefined
      }
      const parsed = analyzeYamlLine(raw)
      const { text, content, value, hasColon } = parsed
      // These lines close nothing, because their indentation tells nothing about nesting.
      if (text === '' || text === '---' || text === '...') {
        const { path, indent: childIndent } = this.top
        this.addLine({ raw, indent, isBlank: true, childIndent, path })
        continue
      }
      // Containers at exactly this indentation stay for now: whether they end depends on the dash,
      // which the two methods below take into account.
      this.closeWhile((container) => container.indent > indent)
      if (parsed.isSequence) this.addSequenceEntry(raw, indent, parsed)
      else this.addOtherLine(raw, indent, parsed)
      const own = (hasColon ? value : content) ?? ''
      openQuote = openQuoteOf(own)
      // With a key the limit is the key's column and not the dash's; otherwise the next member of
      // the same list item would pass for text.
      if (openQuote || isBlockScalarHeader(own)) blockTextIndent = hasColon ? parsed.contentIndent : indent
      const depth = opensFlow(own) ? bracketDepth(own) : 0
      // The line has just been added, so the number of stored lines is its own one-based number.
      if (depth > 0)
        flow = { start: this.lines.length, indent: hasColon ? parsed.contentIndent : indent, depth }
    }
    this.closeWhile(() => true)
  }

  /** A line outside the text reads as a blank one. */
  lineAt(line: number): YamlLineRecord {
    return (
      this.lines[line - 1] ??
      lineRecord(line, { raw: '', indent: 0, childIndent: 0, isBlank: true, path: [] })
    )
  }

  /** The first key at this path. */
  findNode(path: DocumentPath): YamlKeyNode | undefined {
    return this.byPath.nodes.get(pathKey(path))
  }

  /** The line on which the list item at this path begins. */
  findItem(path: DocumentPath): YamlLineRecord | undefined {
    return this.byPath.items.get(pathKey(path))
  }

  /** Whether the line only goes on with a value from above: it is deeper than a key that has one. */
  continuesValue(line: YamlLineRecord, indent = line.contentIndent): boolean {
    if (line.hasColon || line.isSequence) return false
    let above = this.lineAt(line.line - 1)
    while (above.line > 1 && !above.hasColon && !above.isSequence) above = this.lineAt(above.line - 1)
    return !opensBlock(above.value) && indent > (above.hasColon ? above.contentIndent : above.indent)
  }

  private get byPath() {
    if (this.index) return this.index
    // Reversed, because a Map keeps the last entry set for a key and the first of two equal keys
    // has to win.
    const nodes = new Map(this.nodes.toReversed().map((node) => [pathKey(node.path), node]))
    const entries = this.lines.filter(({ isSequence }) => isSequence)
    // A line such as `- b: 1` carries the path of its key, so the item is the parent path; without
    // a key the line's own path is the item.
    const items = new Map(
      entries.map((line) => [pathKey(line.key === undefined ? line.path : line.parentPath), line]),
    )
    this.index = { nodes, items }
    return this.index
  }

  private get top(): Container {
    return this.open.at(-1)!
  }

  /** Closes containers at the previous line. The root stays open. */
  private closeWhile(condition: (container: Container) => boolean): void {
    while (this.open.length > 1 && condition(this.top)) {
      const { path, kind, startLine, indent } = this.open.pop()!
      // The line that causes the closing is not stored yet, so the count is the number of the line
      // before it.
      const endLine = Math.max(startLine, this.lines.length)
      this.scopes.push({ path, parentPath: path.slice(0, -1), kind, startLine, endLine, indent })
    }
  }

  private openContainer(kind: Container['kind'], path: DocumentPath, indent: number): Container {
    const startLine = this.lines.length + 1
    const container = { kind, path, indent, indentResolved: true, count: 0, startLine }
    this.open.push(container)
    return container
  }

  /** The path of what the innermost container waits for. */
  private takeExpectedPath(): DocumentPath {
    const { top } = this
    // Content below an entry belongs to the item counted last: index 1 when the count is 2.
    if (top.kind === 'sequence') return [...top.path, Math.max(0, top.count - 1)]
    if (top.pendingKey === undefined) return top.path
    const path = [...top.path, top.pendingKey]
    // Cleared, so that one key does not hand its path to two containers.
    top.pendingKey = undefined
    return path
  }

  private addSequenceEntry(raw: string, indent: number, parsed: YamlLine): void {
    // An object at the dash's column has to end unless its key still waits: in `a:` followed by `-
    // b: 1` at the same column, the list is the value of `a`.
    this.closeWhile(
      (container) =>
        container.kind === 'object' &&
        container.indentResolved &&
        container.indent === indent &&
        container.pendingKey === undefined,
    )
    const sequence =
      this.top.kind === 'sequence' && this.top.indent === indent
        ? this.top
        : this.openContainer('sequence', this.takeExpectedPath(), indent)
    const sequenceIndex = sequence.count++
    const itemPath = [...sequence.path, sequenceIndex]
    const { text, contentIndent, content, key, value, hasColon } = parsed
    const entry = { raw, text, indent, isSequence: true, sequenceIndex, contentIndent }
    if (key !== undefined) {
      const item = this.openContainer('object', itemPath, contentIndent)
      if (value === undefined) item.pendingKey = key
      // Without a value the next line is expected below the key, otherwise beside it: 4 after `-
      // a:` and 2 after `- a: 1`.
      const childIndent = value === undefined ? contentIndent + 2 : contentIndent
      this.addKeyLine({ ...entry, key, value, hasColon, childIndent, parentPath: itemPath })
    } else if (content === '') {
      // A lone dash doesn't show where its members stand. One column more than the dash keeps the
      // object open for whatever is deeper, and the first line without a dash sets the real
      // column.
      this.openContainer('object', itemPath, indent + 1).indentResolved = false
      this.addLine({ ...entry, childIndent: indent + 2, parentPath: sequence.path, path: itemPath })
    } else {
      this.addLine({
        ...entry,
        value: content,
        childIndent: indent,
        parentPath: sequence.path,
        path: itemPath,
      })
    }
  }

  private addOtherLine(raw: string, indent: number, parsed: YamlLine): void {
    // A line without a dash can't be an entry, so it also ends a list at its own column: after
    // `a:` and `- b: 1`, an unindented `d:` stands beside `a`.
    this.closeWhile((container) => container.kind === 'sequence' && container.indent >= indent)
    let { top } = this
    if (top.kind === 'object' && !top.indentResolved) {
      top.indent = indent
      top.indentResolved = true
    } else if (top.kind === 'sequence' || top.indent < indent) {
      // Text without a key opens an object too. In the half-typed `a:`, `  b`, `  c: 1` the line
      // `b` opens the one at `a` in which `c` then lands.
      top = this.openContainer('object', this.takeExpectedPath(), indent)
    }
    const { text, key, value, hasColon } = parsed
    if (key !== undefined) {
      // Overwrites what waited before: a key followed by a sibling gets no children from later
      // lines.
      top.pendingKey = value === undefined ? key : undefined
      const childIndent = indent + 2
      this.addKeyLine({ raw, text, indent, key, value, hasColon, childIndent, parentPath: top.path })
    } else {
      this.addLine({ raw, text, indent, value: text, childIndent: indent, path: top.path })
    }
  }

  private addKeyLine(line: NewLine & { key: string; parentPath: DocumentPath }): void {
    const { key, value, parentPath, contentIndent = line.indent } = line
    const path = [...parentPath, key]
    // Has to precede addLine, which would move the count on and put the node one line too low.
    this.nodes.push({
      path,
      key,
      line: this.lines.length + 1,
      column: contentIndent + 1,
      indent: contentIndent,
      value,
    })
    this.addLine({ ...line, path })
  }

  private addLine(line: NewLine & { path: DocumentPath }): void {
    // Numbering by position is what lets lineAt find line n at index n - 1.
    this.lines.push(lineRecord(this.lines.length + 1, line))
  }
}

/**
 * The required fields are those for which lineRecord has no fallback; the path comes on top where
 * a method needs it.
 */
type NewLine = Partial<YamlLineRecord> & Pick<YamlLineRecord, 'raw' | 'indent' | 'childIndent'>

/** Spelled out, because spreading takes most of the time that a long text needs. */
const lineRecord = (line: number, given: NewLine & { path: DocumentPath }): YamlLineRecord => ({
  line,
  raw: given.raw,
  text: given.text ?? '',
  indent: given.indent,
  key: given.key,
  value: given.value,
  hasColon: given.hasColon ?? false,
  isSequence: given.isSequence ?? false,
  sequenceIndex: given.sequenceIndex,
  isBlank: given.isBlank ?? false,
  blockTextIndent: given.blockTextIndent,
  flowStart: given.flowStart,
  childIndent: given.childIndent,
  contentIndent: given.contentIndent ?? given.indent,
  parentPath: given.parentPath ?? given.path,
  path: given.path,
})

/** Tells the key "0" from the position 0. */
const pathKey = (path: DocumentPath): string =>
  path.map((segment) => (typeof segment === 'number' ? `\0${segment}` : `\x01${segment}`)).join('')
