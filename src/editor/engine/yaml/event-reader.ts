/*
 * Turns YAML text into a flat list of events, with the comments in a list beside it.
 * `readDocument` handles the markers and directives and hands the content to `composeNode`, which
 * tries the kinds of node in a fixed order; collections call back for their members. Position,
 * line and events are state that all these methods share, so a try that is given up must be undone
 * with a snapshot. A block mapping shows itself only at its first colon, so its start event is put
 * in before the events of a key already read.
 */
import { code, end, isBlank, isBreak, isGap } from './characters'
import {
  type CommentRange,
  collectionStyle,
  type Directive,
  type DocumentStartEvent,
  eventType,
  type NodeProperties,
  scalarStyle,
  type YamlEvent,
} from './events'
import { noProperties, ScalarReader, type Snapshot } from './scalar-reader'

/**
 * Where a node stands: inside brackets, as an implicit key of a block mapping, as a list item, or
 * as a mapping value or document root. Only 'block-out' lets a list stand at its parent's own
 * indentation.
 */
type Context = 'flow-in' | 'flow-out' | 'block-in' | 'block-out'

export interface YamlEvents {
  events: YamlEvent[]
  comments: CommentRange[]
}

export const readEvents = (input: string, maxDepth: number): YamlEvents =>
  new EventReader(input, maxDepth).read()

/** Reads YAML 1.2 in one pass with bounded look-ahead. */
class EventReader extends ScalarReader {
  private depth = 0

  constructor(
    input: string,
    private readonly maxDepth: number,
  ) {
    super(input)
  }

  read(): YamlEvents {
    // A byte order mark is stepped over before the first line begins, so that it does not count as
    // content.
    if (this.at(0) === 0xfeff) this.position = 1
    this.beginLine()
    while (this.at(this.position) !== end) this.readDocument()
    return { events: this.events, comments: this.comments }
  }

  private readDocument(): void {
    this.skipSpace()
    const directives = this.readDirectives()
    let explicitStart = false
    // Passed on as `compact`: content at the start of a line may open a block collection, while
    // content on the same line as `---` may not.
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
    // Only space and comments were left, so no document is recorded. A bare `---` does go on and
    // makes an empty one.
    if (!explicitStart && this.at(this.position) === end) return

    const start: DocumentStartEvent = {
      type: eventType.documentStart,
      explicitStart,
      explicitEnd: false,
      directives,
    }
    this.events.push(start)
    // With -1 for the parent, content at column 0 counts as deeper than it.
    this.composeNode(-1, 'block-out', false, contentOnLaterLine)
    this.skipSpace()
    if (this.atMarker('...')) {
      this.position += 3
      // The start event is already in the list; it is completed in place.
      start.explicitEnd = true
      const markerLine = this.line
      this.skipSpace()
      // Still on the marker's line after skipping space, so nothing but the end of the text may
      // follow.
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
      // The first word is kept even when empty. A space straight after "%" thus gives an empty
      // name, which is rejected below, instead of taking the first parameter for the name.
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
    // Each level of nodes passes through here, so deep input ends with a clear message before the
    // call stack runs out.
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
    // A document marker ends the node before it began; a negative nesting skips all the readers
    // below.
    if (this.atMarker('---') || this.atMarker('...')) nesting = -1

    let properties = noProperties
    let beforeProperties: Snapshot | undefined
    let propertiesLine = this.line
    // Reads a tag and an anchor in either order, at most one of each for this node.
    while (nesting > 0) {
      const isTag = this.at(this.position) === code('!')
      if (!isTag && this.at(this.position) !== code('&')) break
      const repeated = (isTag ? properties.tagStart : properties.anchorStart) !== -1
      if (beforeProperties && propertiesLine !== this.line) {
        // A second anchor or tag of the same sort on a later line belongs to the first key. It is
        // left unread for `readBlockMapping` to take with that key.
        if (repeated) break
        // The properties above may belong to a mapping and this one to its first key.
        if (blockContext) {
          const trial = this.snapshot()
          const column = this.position - this.lineStart
          // In `!t`, then `&a key: 1` on the next line, the tag is the mapping's and the anchor
          // the key's. If no mapping comes of it, the state is put back and the property is read
          // as this node's own.
          if (this.readBlockMapping(column, parentIndent + 1, properties) === 'mapping') return true
          this.restore(trial)
        }
      } else if (repeated) {
        this.fail(`duplication of ${isTag ? 'a tag' : 'an anchor'} property`)
      }
      beforeProperties ??= this.snapshot()
      propertiesLine = this.line
      properties = isTag ? this.readTag(properties, context === 'flow-in') : this.readAnchor(properties)
      const crossed = this.skipSpace()
      // Behind a property on the same line no block collection may start, so `&a - x` is no list.
      // `&a key: x` is caught further down.
      blockAllowed = crossed && blockContext
      if (crossed) enterLine()
    }

    const mayStartBlock = onNewLine || compact
    let found = false
    if (nesting > 0) {
      const flowIndent = blockContext ? parentIndent + 1 : parentIndent
      const column = this.position - this.lineStart
      // The order matters: a mapping is tried before brackets, quotes and plain text, since each
      // of these may turn out to be its first key. The result 'node' counts as found, because its
      // events are already recorded.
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
      // The entries of a list may stand in the same column as the key they belong to, as in `key:`
      // with `- a` right below its first letter.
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
    // A block text cannot be an implicit key, so going back would be of no use.
    if (char === code('|') || char === code('>')) return false
    const afterProperties = this.snapshot()
    this.restore(beforeProperties)
    const column = this.position - this.lineStart
    // Goes back to before the properties, so that the first key reads them itself. A plain 'node'
    // is undone here, and the caller then reads on with the properties it already holds.
    if (this.readBlockMapping(column, flowIndent, noProperties) === 'mapping') return true
    this.restore(afterProperties)
    return false
  }

  private readBlockSequence(indent: number, properties: NodeProperties): boolean {
    // A tab in the indentation rules out a block list on this line.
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
      // The next line is no deeper than the dash, so the item is empty: `-` followed by `- a`
      // gives an empty item and then a.
      if (onNextLine && this.lineIndent <= indent) this.pushEmpty(noProperties)
      else this.composeNode(indent, 'block-in', false, true)
      this.skipSpace()
      // A line further out ends the list. At the same column the loop condition decides: another
      // dash goes on, anything else ends the list and is left to the caller.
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
      // Put in at the index where the first key's events begin, which moves them behind the start
      // of the mapping.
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
        // Fills the missing half of a pair. `? a` and then `? b` adds an empty value for a, and a
        // ":" without a waiting key adds an empty key. `? a` followed by `: b` adds nothing.
        if (isValue !== pending) this.pushEmpty(noProperties)
        pending = !isValue
        this.position++
      } else {
        if (pending) this.pushEmpty(noProperties)
        pending = false
        const beforeKey = this.snapshot()
        // Called directly, without `composeNode`, so an implicit key does not count towards the
        // depth. Without a node here, the mapping ends.
        if (!this.composeOnLevel(flowIndent, 'flow-out', false, false)) break
        while (isBlank(this.at(this.position))) this.position++
        const hasColon = this.at(this.position) === code(':')
        // Before the mapping has begun, a text over several lines may still be a node of its own;
        // it is an error only when it is a bare plain text with a colon behind it.
        if (this.line !== entryLine && (started || (hasColon && this.isBarePlain(beforeKey.eventsLength)))) {
          this.fail(
            'can not read a block mapping entry; a multiline key may not be an implicit key',
            beforeKey.position,
          )
        }
        if (this.line !== entryLine || !hasColon) {
          if (started) this.fail("expected ':' after a mapping key")
          // The node was recorded without the caller's properties, so it can stay only when there
          // are none. Otherwise it is taken back and the caller reads it again with them.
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
      // Only behind "?" or an explicit ":" may a block collection start on the same line: `? - a`
      // is a list as key, while `a: - b` is not accepted as a list.
      this.composeNode(indent, 'block-out', true, isExplicit)

      this.skipSpace()
      if (this.at(this.position) === end) break
      // The value has ended, so anything left on its line or on a deeper line belongs to nothing.
      if (this.line === entryLine || this.lineIndent > indent) {
        this.failAtTab()
        this.fail('bad indentation of a mapping entry')
      }
      if (this.lineIndent < indent) break
      this.failAtTab()
    }
    if (!started) return 'none'
    // A last "?" key without a ":" still needs a value, since keys and values must alternate in
    // the events.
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
      // Checked before the comma rules, so a trailing comma as in `[a, ]` is allowed. In `[a,, b]`
      // the second comma stands where an entry should and fails.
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
    // In a list without "?", the colon must be on the line where the key began. In braces or
    // behind "?" it may come later.
    const hasColon = this.at(this.position) === code(':') && (inMapping || explicit || this.line === keyLine)
    if (!hasKey && !hasColon && !explicit) {
      this.fail(`expected the node content, but found '${this.input[this.position]}'`)
    }
    if (!inMapping && !hasColon && !explicit) return

    if (!hasKey) this.pushEmpty(noProperties)
    if (!inMapping) {
      // A pair inside a list becomes a mapping of its own: `[a: b]` is a list with one mapping.
      // Its start goes before the key's events, and its end is added last.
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
    // Without a colon no value is looked for. Both `{a}` and `{a: }` get an empty value, which
    // keeps the events in pairs.
    if (!hasColon || !this.composeNode(flowIndent, 'flow-in', false, false)) this.pushEmpty(noProperties)
    if (!inMapping) this.events.push({ type: eventType.end, position: this.position })
  }
}
