import {
  type Chomping,
  type CommentRange,
  chomping,
  collectionStyle,
  type Directive,
  type DocumentStartEvent,
  eventType,
  type NodeProperties,
  type ScalarStyle,
  scalarStyle,
  type YamlEvent,
} from './events'
import { YamlError } from './yaml-error'

const code = (char: string) => char.charCodeAt(0)
const tab = 9
const lineFeed = 10
const carriageReturn = 13
const space = 32
const end = -1

const isBlank = (char: number) => char === space || char === tab
const isBreak = (char: number) => char === lineFeed || char === carriageReturn
const isGap = (char: number) => isBlank(char) || isBreak(char) || char === end
const isFlowIndicator = (char: number) =>
  char === code(',') || char === code('[') || char === code(']') || char === code('{') || char === code('}')

const opensNoPlainScalar = new Set([...'#&*!|>\'"%@`'].map(code))
// In Unicode mode a surrogate matches only when it is unpaired.
const unprintable = /[\0-\x08\x0b\x0c\x0e-\x1f\x7f-\x84\x86-\x9f\ufffe\uffff\ud800-\udfff]/u
const uriCharacters = /^(?:%[0-9a-f]{2}|[\w\-#;/?:@&=+$,.!~*'()[\]])*$/i
const escapeLengths: Record<string, number> = { x: 2, u: 4, U: 8 }
const simpleEscapes = '0abt\tnvfre "/\\N_LP'

type Context = 'flow-in' | 'flow-out' | 'block-in' | 'block-out'

const noProperties: NodeProperties = { anchorStart: -1, anchorEnd: -1, tagStart: -1, tagEnd: -1 }

/** Where a trial read began: when it fails, it leaves no events behind. */
interface Snapshot {
  position: number
  line: number
  lineStart: number
  lineIndent: number
  firstTabInLine: number
  eventsLength: number
}

export interface YamlEvents {
  events: YamlEvent[]
  comments: CommentRange[]
}

export const readEvents = (input: string, maxDepth: number): YamlEvents =>
  new EventReader(input, maxDepth).read()

/** Reads YAML 1.2 in one pass with bounded look-ahead. */
class EventReader {
  private position = 0
  private line = 0
  private lineStart = 0
  /** Leading spaces of the current line. */
  private lineIndent = 0
  private firstTabInLine = -1
  private depth = 0
  private readonly events: YamlEvent[] = []
  private readonly comments: CommentRange[] = []
  private readonly allPrintable: boolean

  constructor(
    private readonly input: string,
    private readonly maxDepth: number,
  ) {
    this.allPrintable = !unprintable.test(input)
  }

  read(): YamlEvents {
    if (this.at(0) === 0xfeff) this.position = 1
    this.beginLine()
    while (this.at(this.position) !== end) this.readDocument()
    return { events: this.events, comments: this.comments }
  }

  private readDocument(): void {
    this.skipSpace()
    const directives = this.readDirectives()
    let explicitStart = false
    let contentOnLaterLine = true
    if (this.atMarker('---')) {
      explicitStart = true
      this.position += 3
      contentOnLaterLine = this.skipSpace()
    } else if (directives.length > 0) {
      this.fail('directives end mark is expected')
    } else if (this.atMarker('...')) {
      this.position += 3
      this.skipSpace()
      return
    }
    if (!explicitStart && this.at(this.position) === end) return

    const start: DocumentStartEvent = {
      type: eventType.documentStart,
      explicitStart,
      explicitEnd: false,
      directives,
    }
    this.events.push(start)
    this.composeNode(-1, 'block-out', false, contentOnLaterLine)
    this.skipSpace()
    if (this.atMarker('...')) {
      this.position += 3
      start.explicitEnd = true
      const markerLine = this.line
      this.skipSpace()
      if (this.line === markerLine) this.expectDocumentEnd()
    } else if (!this.atMarker('---')) {
      this.expectDocumentEnd()
    }
    this.events.push({ type: eventType.end, position: this.position })
  }

  private expectDocumentEnd(): void {
    if (this.at(this.position) === end) return
    this.failAtTab()
    this.fail('end of the stream or a document separator is expected')
  }

  private readDirectives(): Directive[] {
    const directives: Directive[] = []
    while (this.position === this.lineStart && this.at(this.position) === code('%')) {
      const offset = this.position
      while (!isBreak(this.at(this.position)) && this.at(this.position) !== end) this.position++
      const [name = '', ...parameters] = this.input
        .slice(offset + 1, this.position)
        .replace(/[ \t]#.*$/, '')
        .split(/[ \t]+/)
        .filter((word, index) => index === 0 || word !== '')
      if (name === '') this.fail('directive name must not be less than one character in length', offset)
      directives.push({ name, parameters, offset })
      this.skipSpace()
    }
    return directives
  }

  /** Records one node with everything below it. False when there is none; block contexts record an empty one. */
  private composeNode(parentIndent: number, context: Context, seek: boolean, compact: boolean): boolean {
    if (this.depth >= this.maxDepth) this.fail(`nesting exceeded maxDepth (${this.maxDepth})`)
    this.depth++
    const found = this.composeOnLevel(parentIndent, context, seek, compact)
    this.depth--
    return found
  }

  private composeOnLevel(parentIndent: number, context: Context, seek: boolean, compact: boolean): boolean {
    const blockContext = context === 'block-in' || context === 'block-out'
    let blockAllowed = blockContext
    let onNewLine = false
    /** Positive: deeper than the parent; 0: at its indentation. */
    let nesting = 1
    const enterLine = () => {
      onNewLine = true
      nesting = this.lineIndent - parentIndent
    }
    if (seek && this.skipSpace()) enterLine()
    if (this.atMarker('---') || this.atMarker('...')) nesting = -1

    let properties = noProperties
    let beforeProperties: Snapshot | undefined
    let propertiesLine = this.line
    while (nesting > 0) {
      const isTag = this.at(this.position) === code('!')
      if (!isTag && this.at(this.position) !== code('&')) break
      const repeated = (isTag ? properties.tagStart : properties.anchorStart) !== -1
      if (beforeProperties && propertiesLine !== this.line) {
        if (repeated) break
        // The properties above may belong to a mapping and this one to its first key.
        if (blockContext) {
          const trial = this.snapshot()
          const column = this.position - this.lineStart
          if (this.readBlockMapping(column, parentIndent + 1, properties) === 'mapping') return true
          this.restore(trial)
        }
      } else if (repeated) {
        this.fail(`duplication of ${isTag ? 'a tag' : 'an anchor'} property`)
      }
      beforeProperties ??= this.snapshot()
      propertiesLine = this.line
      properties = isTag ? this.readTag(properties, context) : this.readAnchor(properties)
      const crossed = this.skipSpace()
      blockAllowed = crossed && blockContext
      if (crossed) enterLine()
    }

    const mayStartBlock = onNewLine || compact
    let found = false
    if (nesting > 0) {
      const flowIndent = blockContext ? parentIndent + 1 : parentIndent
      const column = this.position - this.lineStart
      found =
        (blockAllowed &&
          mayStartBlock &&
          (this.readBlockSequence(column, properties) ||
            this.readBlockMapping(column, flowIndent, properties) !== 'none')) ||
        this.readFlowCollection(flowIndent, properties)
      if (!found && beforeProperties && blockContext && mayStartBlock && propertiesLine === this.line) {
        found = this.readMappingWithFirstKeyProperties(beforeProperties, flowIndent)
      }
      found ||=
        (blockContext && this.readBlockScalar(parentIndent, properties)) ||
        this.readQuoted(code("'"), scalarStyle.singleQuoted, flowIndent, properties) ||
        this.readQuoted(code('"'), scalarStyle.doubleQuoted, flowIndent, properties) ||
        this.readAlias(properties) ||
        this.readPlain(flowIndent, context === 'flow-in', properties)
    } else if (nesting === 0 && context === 'block-out' && blockAllowed && mayStartBlock) {
      found = this.readBlockSequence(this.position - this.lineStart, properties)
    }
    if (found) return true
    if (properties === noProperties && !blockContext) return false
    this.pushEmpty(properties)
    return true
  }

  /** `&a key: value`: the anchor is the key's. */
  private readMappingWithFirstKeyProperties(beforeProperties: Snapshot, flowIndent: number): boolean {
    const char = this.at(this.position)
    if (char === code('|') || char === code('>')) return false
    const afterProperties = this.snapshot()
    this.restore(beforeProperties)
    const column = this.position - this.lineStart
    if (this.readBlockMapping(column, flowIndent, noProperties) === 'mapping') return true
    this.restore(afterProperties)
    return false
  }

  private readBlockSequence(indent: number, properties: NodeProperties): boolean {
    if (this.firstTabInLine !== -1 || !this.atIndicator(code('-'))) return false
    this.events.push({
      type: eventType.sequenceStart,
      start: this.position,
      ...properties,
      style: collectionStyle.block,
    })
    while (this.atIndicator(code('-'))) {
      this.failAtTab()
      const entryLine = this.line
      this.position++
      const onNextLine = this.skipSpace()
      if (!onNextLine && this.firstTabInLine !== -1 && this.atIndicator(code('-'))) {
        this.fail('bad indentation of a sequence entry')
      }
      if (onNextLine && this.lineIndent <= indent) this.pushEmpty(noProperties)
      else this.composeNode(indent, 'block-in', false, true)
      this.skipSpace()
      if (this.at(this.position) === end || (this.line !== entryLine && this.lineIndent < indent)) break
      if (this.line === entryLine ? this.atIndicator(code('-')) : this.lineIndent > indent) {
        this.fail('bad indentation of a sequence entry')
      }
    }
    this.events.push({ type: eventType.end, position: this.position })
    return true
  }

  /** 'node': there is no mapping here, but its would-be first key was read as a node of its own. */
  private readBlockMapping(
    indent: number,
    flowIndent: number,
    properties: NodeProperties,
  ): 'mapping' | 'node' | 'none' {
    if (this.firstTabInLine !== -1) return 'none'
    let started = false
    /** A "?" key waits for its value. */
    let pending = false
    const startMapping = (start: number, eventIndex: number) => {
      if (started) return
      started = true
      this.events.splice(eventIndex, 0, {
        type: eventType.mappingStart,
        start,
        ...properties,
        style: collectionStyle.block,
      })
    }

    while (!this.atMarker('---') && !this.atMarker('...')) {
      const entryLine = this.line
      const isValue = this.atIndicator(code(':'))
      const isExplicit = isValue || this.atIndicator(code('?'))
      if (isExplicit) {
        startMapping(this.position, this.events.length)
        if (isValue !== pending) this.pushEmpty(noProperties)
        pending = !isValue
        this.position++
      } else {
        if (pending) this.pushEmpty(noProperties)
        pending = false
        const beforeKey = this.snapshot()
        if (!this.composeOnLevel(flowIndent, 'flow-out', false, false)) break
        while (isBlank(this.at(this.position))) this.position++
        const hasColon = this.at(this.position) === code(':')
        if (this.line !== entryLine && (started || (hasColon && this.isBarePlain(beforeKey.eventsLength)))) {
          this.fail(
            'can not read a block mapping entry; a multiline key may not be an implicit key',
            beforeKey.position,
          )
        }
        if (this.line !== entryLine || !hasColon) {
          if (started) this.fail("expected ':' after a mapping key")
          if (properties === noProperties) return 'node'
          this.restore(beforeKey)
          return 'none'
        }
        this.position++
        if (!isGap(this.at(this.position))) {
          this.fail('a whitespace character is expected after the key-value separator within a block mapping')
        }
        startMapping(beforeKey.position, beforeKey.eventsLength)
      }
      this.composeNode(indent, 'block-out', true, isExplicit)

      this.skipSpace()
      if (this.at(this.position) === end) break
      if (this.line === entryLine || this.lineIndent > indent) {
        this.failAtTab()
        this.fail('bad indentation of a mapping entry')
      }
      if (this.lineIndent < indent) break
      this.failAtTab()
    }
    if (!started) return 'none'
    if (pending) this.pushEmpty(noProperties)
    this.events.push({ type: eventType.end, position: this.position })
    return 'mapping'
  }

  private readFlowCollection(flowIndent: number, properties: NodeProperties): boolean {
    const open = this.at(this.position)
    if (open !== code('[') && open !== code('{')) return false
    const isMapping = open === code('{')
    const close = isMapping ? code('}') : code(']')
    this.events.push({
      type: isMapping ? eventType.mappingStart : eventType.sequenceStart,
      start: this.position,
      ...properties,
      style: collectionStyle.flow,
    })
    this.position++

    let entryAllowed = true
    for (;;) {
      this.skipSpace()
      const char = this.at(this.position)
      if (char === end || this.atMarker('---') || this.atMarker('...')) {
        this.fail('unexpected end of the stream within a flow collection')
      }
      if (char === close) break
      if (!entryAllowed) this.fail('missed comma between flow collection entries')
      if (char === code(',')) this.fail("expected the node content, but found ','")
      this.readFlowEntry(flowIndent, isMapping)
      this.skipSpace()
      entryAllowed = this.at(this.position) === code(',')
      if (entryAllowed) this.position++
    }
    this.position++
    this.events.push({ type: eventType.end, position: this.position })
    return true
  }

  private readFlowEntry(flowIndent: number, inMapping: boolean): void {
    const explicit = this.atIndicator(code('?'))
    if (explicit) {
      this.position++
      this.skipSpace()
    }
    const { position: keyStart, line: keyLine } = this
    const keyIndex = this.events.length
    const hasKey = this.composeNode(flowIndent, 'flow-in', false, false)
    this.skipSpace()
    const hasColon = this.at(this.position) === code(':') && (inMapping || explicit || this.line === keyLine)
    if (!hasKey && !hasColon && !explicit) {
      this.fail(`expected the node content, but found '${this.input[this.position]}'`)
    }
    if (!inMapping && !hasColon && !explicit) return

    if (!hasKey) this.pushEmpty(noProperties)
    if (!inMapping) {
      this.events.splice(keyIndex, 0, {
        type: eventType.mappingStart,
        start: keyStart,
        ...noProperties,
        style: collectionStyle.flow,
      })
    }
    if (hasColon) {
      this.position++
      this.skipSpace()
    }
    if (!hasColon || !this.composeNode(flowIndent, 'flow-in', false, false)) this.pushEmpty(noProperties)
    if (!inMapping) this.events.push({ type: eventType.end, position: this.position })
  }

  private readBlockScalar(parentIndent: number, properties: NodeProperties): boolean {
    const indicator = this.at(this.position)
    if (indicator !== code('|') && indicator !== code('>')) return false
    this.position++
    const header = this.readBlockHeader(parentIndent)

    const start = this.position
    let contentEnd = start
    let blockIndent = header.indent
    let widestEmptyLine = 0
    while (this.at(this.position) !== end) {
      if (this.atMarker('---') || this.atMarker('...')) break
      let width = 0
      while (this.at(this.position + width) === space && width !== blockIndent) width++
      const first = this.at(this.position + width)
      if (first === end && (width === 0 || blockIndent !== -1)) break
      if (isBreak(first) || first === end) {
        widestEmptyLine = Math.max(widestEmptyLine, width)
      } else if (blockIndent === -1) {
        if (first === tab && width <= parentIndent) this.failAtIndentationTab(this.position + width)
        if (width <= parentIndent) break
        if (width < widestEmptyLine) this.fail('bad indentation of a mapping entry')
        blockIndent = width
      } else if (width < blockIndent) {
        break
      }
      while (!isBreak(this.at(this.position)) && this.at(this.position) !== end) this.position++
      this.skipBreak()
      contentEnd = this.position
    }
    this.checkPrintable(start, contentEnd)
    this.beginLine()
    this.events.push({
      type: eventType.scalar,
      start,
      end: contentEnd,
      ...properties,
      style: indicator === code('|') ? scalarStyle.literal : scalarStyle.folded,
      chomping: header.chomping,
      blockIndent,
      simple: false,
    })
    return true
  }

  private readBlockHeader(parentIndent: number): { chomping: Chomping; indent: number } {
    let chomp: Chomping | undefined
    let indent = -1
    for (;;) {
      const char = this.at(this.position)
      if (char === code('+') || char === code('-')) {
        if (chomp) this.fail('repeat of a chomping mode identifier')
        chomp = char === code('+') ? chomping.keep : chomping.strip
      } else if (char >= code('0') && char <= code('9')) {
        if (char === code('0')) {
          this.fail('bad explicit indentation width of a block scalar; it cannot be less than one')
        }
        if (indent !== -1) this.fail('repeat of an indentation width identifier')
        indent = Math.max(0, parentIndent) + char - code('0')
      } else break
      this.position++
    }
    const headerEnd = this.position
    while (isBlank(this.at(this.position))) this.position++
    if (this.position > headerEnd) this.skipComment()
    if (!isBreak(this.at(this.position)) && this.at(this.position) !== end) {
      this.fail('a line break is expected')
    }
    this.skipBreak()
    return { chomping: chomp ?? chomping.clip, indent }
  }

  private readQuoted(
    quote: number,
    style: ScalarStyle,
    flowIndent: number,
    properties: NodeProperties,
  ): boolean {
    if (this.at(this.position) !== quote) return false
    const kind = `a ${style === scalarStyle.singleQuoted ? 'single' : 'double'} quoted scalar`
    const opening = this.position
    const start = ++this.position
    let simple = true
    for (;;) {
      const char = this.at(this.position)
      if (char === quote) {
        if (style === scalarStyle.doubleQuoted || this.at(this.position + 1) !== quote) break
        simple = false
        this.position += 2
      } else if (char === code('\\') && style === scalarStyle.doubleQuoted) {
        simple = false
        this.skipEscape()
      } else if (isBreak(char)) {
        simple = false
        this.skipBreak()
        this.beginLine()
        if (this.atMarker('---') || this.atMarker('...')) {
          this.fail(`unexpected end of the document within ${kind}`, opening)
        }
        const first = this.at(this.position)
        if (!isGap(first) && this.lineIndent < flowIndent) this.fail('deficient indentation', opening)
      } else if (char === end) {
        this.fail(`unexpected end of the stream within ${kind}`, opening)
      } else if (char < space && char !== tab) {
        this.fail('expected valid JSON character')
      } else {
        this.position++
      }
    }
    this.pushScalar(start, this.position, style, simple, properties)
    this.position++
    return true
  }

  private skipEscape(): void {
    const escaped = this.input[this.position + 1] ?? ''
    const digits = escapeLengths[escaped]
    if (digits) {
      for (let index = 0; index < digits; index++) {
        const offset = this.position + 2 + index
        if (!/[0-9a-f]/i.test(this.input[offset] ?? '')) this.fail('expected hexadecimal character', offset)
      }
      this.position += 2 + digits
    } else if (escaped === '' || isBreak(code(escaped))) {
      // The break itself folds like any other.
      this.position++
    } else if (simpleEscapes.includes(escaped)) {
      this.position += 2
    } else {
      this.fail('unknown escape sequence')
    }
  }

  private readAlias(properties: NodeProperties): boolean {
    if (this.at(this.position) !== code('*')) return false
    if (properties !== noProperties) this.fail('alias node should not have any properties')
    const [anchorStart, anchorEnd] = this.readName('alias')
    this.events.push({ type: eventType.alias, anchorStart, anchorEnd })
    return true
  }

  private readAnchor(properties: NodeProperties): NodeProperties {
    const [anchorStart, anchorEnd] = this.readName('anchor')
    return { ...properties, anchorStart, anchorEnd }
  }

  private readName(kind: 'alias' | 'anchor'): [start: number, end: number] {
    const start = ++this.position
    while (!isGap(this.at(this.position)) && !isFlowIndicator(this.at(this.position))) this.position++
    if (this.position === start) this.fail(`name of an ${kind} node must contain at least one character`)
    return [start, this.position]
  }

  private readTag(properties: NodeProperties, context: Context): NodeProperties {
    const tagStart = this.position
    const verbatim = this.at(tagStart + 1) === code('<')
    while (!isGap(this.at(this.position))) {
      if (!verbatim && context === 'flow-in' && isFlowIndicator(this.at(this.position))) break
      this.position++
    }
    const tag = this.input.slice(tagStart, this.position)
    if (!/^!(?:<[^>]+>$|[a-z0-9-]*!.|[^!]*$)/i.test(tag)) this.fail('the tag is malformed', tagStart)
    if (!uriCharacters.test(verbatim ? tag.slice(2, -1) : tag.slice(1))) {
      this.fail('the tag holds characters that a tag cannot contain', tagStart)
    }
    return { ...properties, tagStart, tagEnd: this.position }
  }

  private readPlain(flowIndent: number, inFlow: boolean, properties: NodeProperties): boolean {
    const start = this.position
    const first = this.at(start)
    if (isGap(first) || opensNoPlainScalar.has(first) || isFlowIndicator(first)) return false
    if (first === code('?') || first === code('-') || first === code(':')) {
      const next = this.at(start + 1)
      if (isGap(next) || (inFlow && isFlowIndicator(next))) return false
    }

    let contentEnd = start
    let contentLine = this.line
    const startLine = this.line
    for (;;) {
      const char = this.at(this.position)
      if (char === code(':')) {
        const next = this.at(this.position + 1)
        if (isGap(next) || (inFlow && isFlowIndicator(next))) break
      } else if (char === code('#')) {
        if (isBlank(this.at(this.position - 1))) break
      } else if (inFlow && isFlowIndicator(char)) {
        break
      } else if (isBreak(char)) {
        const lineEnd = this.snapshot()
        while (isBreak(this.at(this.position))) {
          this.skipBreak()
          this.beginLine()
          while (isBlank(this.at(this.position))) this.position++
        }
        const next = this.at(this.position)
        const continues = next !== end && next !== code('#') && this.lineIndent >= flowIndent
        if (!continues || this.atMarker('---') || this.atMarker('...')) {
          this.restorePlace(lineEnd)
          break
        }
        continue
      } else if (char === end) {
        break
      }
      this.position++
      if (!isBlank(char)) {
        contentEnd = this.position
        contentLine = this.line
      }
    }
    this.checkPrintable(start, contentEnd)
    this.pushScalar(start, contentEnd, scalarStyle.plain, contentLine === startLine, properties)
    return true
  }

  private pushScalar(
    start: number,
    contentEnd: number,
    style: ScalarStyle,
    simple: boolean,
    properties: NodeProperties,
  ): void {
    this.events.push({
      type: eventType.scalar,
      start,
      end: contentEnd,
      ...properties,
      style,
      chomping: chomping.clip,
      blockIndent: -1,
      simple,
    })
  }

  private pushEmpty(properties: NodeProperties): void {
    this.pushScalar(-1, -1, scalarStyle.plain, true, properties)
  }

  private isBarePlain(eventIndex: number): boolean {
    const event = this.events[eventIndex]
    return (
      event?.type === eventType.scalar &&
      event.style === scalarStyle.plain &&
      event.start !== -1 &&
      event.tagStart === -1 &&
      event.anchorStart === -1
    )
  }

  /** Skips blanks, comments and line breaks; true when a line break was crossed. */
  private skipSpace(): boolean {
    const { line } = this
    for (;;) {
      const char = this.at(this.position)
      if (isBreak(char)) {
        this.skipBreak()
        this.beginLine()
      } else if (isBlank(char)) {
        if (char === tab && this.firstTabInLine === -1) this.firstTabInLine = this.position
        this.position++
      } else if (!this.skipComment()) {
        return this.line !== line
      }
    }
  }

  private skipComment(): boolean {
    if (this.at(this.position) !== code('#')) return false
    if (this.position !== this.lineStart && !isBlank(this.at(this.position - 1))) return false
    const start = this.position
    while (!isBreak(this.at(this.position)) && this.at(this.position) !== end) this.position++
    // A trial read may have met it before.
    if (start > (this.comments.at(-1)?.start ?? -1)) this.comments.push({ start, end: this.position })
    return true
  }

  private skipBreak(): void {
    const char = this.at(this.position)
    if (!isBreak(char)) return
    this.position++
    if (char === carriageReturn && this.at(this.position) === lineFeed) this.position++
    this.line++
    this.lineStart = this.position
  }

  /** To be called at the start of a line: measures its indentation and steps over it. */
  private beginLine(): void {
    this.lineStart = this.position
    this.firstTabInLine = -1
    while (this.at(this.position) === space) this.position++
    this.lineIndent = this.position - this.lineStart
  }

  private at(offset: number): number {
    return offset < this.input.length ? this.input.charCodeAt(offset) : end
  }

  /** An indicator counts as one only before a blank, a line break or the end. */
  private atIndicator(char: number): boolean {
    return this.at(this.position) === char && isGap(this.at(this.position + 1))
  }

  private atMarker(marker: '---' | '...'): boolean {
    return (
      this.position === this.lineStart &&
      this.at(this.position) === code(marker) &&
      this.input.startsWith(marker, this.position) &&
      isGap(this.at(this.position + 3))
    )
  }

  private snapshot(): Snapshot {
    const { position, line, lineStart, lineIndent, firstTabInLine } = this
    return {
      position,
      line,
      lineStart,
      lineIndent,
      firstTabInLine,
      eventsLength: this.events.length,
    }
  }

  private restorePlace(snapshot: Snapshot): void {
    this.position = snapshot.position
    this.line = snapshot.line
    this.lineStart = snapshot.lineStart
    this.lineIndent = snapshot.lineIndent
    this.firstTabInLine = snapshot.firstTabInLine
  }

  private restore(snapshot: Snapshot): void {
    this.restorePlace(snapshot)
    this.events.length = snapshot.eventsLength
  }

  private checkPrintable(start: number, contentEnd: number): void {
    if (this.allPrintable) return
    const index = this.input.slice(start, contentEnd).search(unprintable)
    if (index !== -1) this.fail('the text holds characters that YAML does not allow', start + index)
  }

  /** A tab that stands where only spaces may indent. */
  private failAtTab(): void {
    if (this.firstTabInLine !== -1 && this.firstTabInLine === this.lineStart + this.lineIndent) {
      this.failAtIndentationTab(this.firstTabInLine)
    }
  }

  private failAtIndentationTab(offset: number): never {
    this.fail('tab characters must not be used in indentation', offset)
  }

  private fail(reason: string, offset = this.position): never {
    throw new YamlError(reason, this.input, offset)
  }
}
