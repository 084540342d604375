/*
 * Scans scalars, aliases, anchors and tags and records them as flat events of offsets; no text is
 * decoded here. The methods that try a construct return false with the cursor unmoved when its
 * first characters do not fit, and otherwise push one event and return true. Anchors and tags push
 * nothing: they return a copied property set, which the caller hands to the node that follows.
 * Malformed input throws through `fail`. For trial reads, `snapshot` and `restore` rewind the
 * cursor and the event list together.
 */
import { percentDecoded } from '../../../openapi/json-pointer'
import { code, end, isBlank, isBreak, isFlowIndicator, isGap, space, tab } from './characters'
import {
  type Chomping,
  chomping,
  eventType,
  type NodeProperties,
  type ScalarStyle,
  scalarStyle,
  type YamlEvent,
} from './events'
import { SourceCursor } from './source-cursor'

/**
 * `?`, `-` and `:` are missing because `readPlain` decides on them by the character that follows.
 */
const opensNoPlainScalar = new Set([...'#&*!|>\'"%@`'].map(code))
/**
 * A percent sign counts only with two hex digits behind it. The empty string matches too, which
 * lets a lone `!` through in `readTag`.
 */
const uriCharacters = /^(?:%[0-9a-f]{2}|[\w\-#;/?:@&=+$,.!~*'()[\]])*$/i
const escapeLengths: Record<string, number> = { x: 2, u: 4, U: 8 }
const simpleEscapes = '0abt\tnvfre "/\\N_LP'

/**
 * Compared by identity in `readAlias`, so a caller without properties must pass this very object
 * and not an equal copy.
 */
export const noProperties: NodeProperties = { anchorStart: -1, anchorEnd: -1, tagStart: -1, tagEnd: -1 }

/** Where a trial read began: when it fails, it leaves no events behind. */
export interface Snapshot {
  position: number
  line: number
  lineStart: number
  lineIndent: number
  firstTabInLine: number
  eventsLength: number
}

/** Reads what has no nodes inside: scalars, aliases, anchors and tags. */
export class ScalarReader extends SourceCursor {
  protected readonly events: YamlEvent[] = []

  /**
   * Without a width in the header, `blockIndent` stays -1 until the first line with content, whose
   * own indentation then sets it. If no such line comes, the event carries -1.
   */
  protected readBlockScalar(parentIndent: number, properties: NodeProperties): boolean {
    const indicator = this.at(this.position)
    if (indicator !== code('|') && indicator !== code('>')) return false
    this.position++
    const header = this.readBlockHeader(parentIndent)

    const start = this.position
    let contentEnd = start
    let blockIndent = header.indent
    let widestEmptyLine = 0
    while (this.at(this.position) !== end) {
      // Checked before the indentation, because content may stand at column zero when
      // `parentIndent` is negative, and a marker there still ends the text.
      if (this.atMarker('---') || this.atMarker('...')) break
      let width = 0
      // Counting stops at `blockIndent`, so further spaces belong to the content. While it is -1,
      // all leading spaces are counted.
      while (this.at(this.position + width) === space && width !== blockIndent) width++
      const first = this.at(this.position + width)
      // Once the indentation is known, a last line that holds no more than that many spaces and
      // has no break is left out of the range.
      if (first === end && (width === 0 || blockIndent !== -1)) break
      if (isBreak(first) || first === end) {
        widestEmptyLine = Math.max(widestEmptyLine, width)
      } else if (blockIndent === -1) {
        // A tab gets its own message here; any other line no deeper than the parent merely ends
        // the scalar.
        if (first === tab && width <= parentIndent) this.failAtIndentationTab(this.position + width)
        if (width <= parentIndent) break
        // Empty lines at the top may not be wider than the first line with content: with a parent
        // at 0, four spaces on an empty line and then content indented by two fail.
        if (width < widestEmptyLine) this.fail('bad indentation of a mapping entry')
        blockIndent = width
      } else if (width < blockIndent) {
        break
      }
      while (!isBreak(this.at(this.position)) && this.at(this.position) !== end) this.position++
      this.skipBreak()
      // The range ends behind the break, so trailing empty lines stay in it and chomping can be
      // applied when the text is decoded.
      contentEnd = this.position
    }
    this.checkPrintable(start, contentEnd)
    // The cursor is at an unread line or at the end of the input; whoever reads on relies on the
    // indentation measured here.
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

  /**
   * Takes the chomping sign and the width in either order, each at most once, then needs the line
   * to end. An `indent` of -1 means that no width was written.
   */
  protected readBlockHeader(parentIndent: number): { chomping: Chomping; indent: number } {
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
        // The width is relative to the parent: `2` under a parent at 4 gives 6. A negative
        // `parentIndent` counts as 0.
        indent = Math.max(0, parentIndent) + char - code('0')
      } else break
      this.position++
    }
    const headerEnd = this.position
    while (isBlank(this.at(this.position))) this.position++
    // A comment needs a blank before it, so the `#` in `|#x` runs into the error below.
    if (this.position > headerEnd) this.skipComment()
    if (!isBreak(this.at(this.position)) && this.at(this.position) !== end) {
      this.fail('a line break is expected')
    }
    this.skipBreak()
    return { chomping: chomp ?? chomping.clip, indent }
  }

  protected readQuoted(
    quote: number,
    style: ScalarStyle,
    flowIndent: number,
    properties: NodeProperties,
  ): boolean {
    if (this.at(this.position) !== quote) return false
    const kind = `a ${style === scalarStyle.singleQuoted ? 'single' : 'double'} quoted scalar`
    const opening = this.position
    const start = ++this.position
    // Stays true only while the source between the quotes is already the value, which lets
    // `scalarText` return the slice as it is.
    let simple = true
    for (;;) {
      const char = this.at(this.position)
      if (char === quote) {
        // A doubled single quote is content, so both characters are passed. In double quotes an
        // unescaped quote closes, as `skipEscape` has stepped over the escaped ones.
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
        // Lines without content are exempt from the minimum indentation.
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

  /**
   * Expects the cursor on the backslash and only validates; decoding comes later. Before a break
   * it steps over the backslash alone, so that the loop in `readQuoted` counts the line and
   * measures its indentation. At the end of the input it does the same, and the loop then reports
   * the unclosed scalar.
   */
  protected skipEscape(): void {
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

  protected readAlias(properties: NodeProperties): boolean {
    if (this.at(this.position) !== code('*')) return false
    if (properties !== noProperties) this.fail('alias node should not have any properties')
    const [anchorStart, anchorEnd] = this.readName('alias')
    this.events.push({ type: eventType.alias, anchorStart, anchorEnd })
    return true
  }

  protected readAnchor(properties: NodeProperties): NodeProperties {
    const [anchorStart, anchorEnd] = this.readName('anchor')
    return { ...properties, anchorStart, anchorEnd }
  }

  /**
   * Starts on the `*` or `&`, which the returned range leaves out. A flow indicator ends the name
   * in block context too.
   */
  protected readName(kind: 'alias' | 'anchor'): [start: number, end: number] {
    const start = ++this.position
    while (!isGap(this.at(this.position)) && !isFlowIndicator(this.at(this.position))) this.position++
    if (this.position === start) this.fail(`name of an ${kind} node must contain at least one character`)
    return [start, this.position]
  }

  protected readTag(properties: NodeProperties, inFlow: boolean): NodeProperties {
    const tagStart = this.position
    const verbatim = this.at(tagStart + 1) === code('<')
    while (!isGap(this.at(this.position))) {
      // Inside brackets a comma or bracket ends a shorthand tag, while a verbatim one such as
      // `!<a,b>` may hold them.
      if (!verbatim && inFlow && isFlowIndicator(this.at(this.position))) break
      this.position++
    }
    const tag = this.input.slice(tagStart, this.position)
    // A named handle needs a suffix: `!e!x` passes, `!e!` alone does not.
    if (!/^!(?:<[^>]+>$|[a-z0-9-]*!.|[^!]*$)/i.test(tag)) this.fail('the tag is malformed', tagStart)
    const isUri = uriCharacters.test(verbatim ? tag.slice(2, -1) : tag.slice(1))
    // Well-formed escapes may still be no valid UTF-8: `%ff` passes the pattern, yet
    // `decodeURIComponent`, which `buildTree` applies later, throws on it.
    if (!isUri || percentDecoded(tag) === undefined) {
      this.fail('the tag holds characters that a tag cannot contain', tagStart)
    }
    return { ...properties, tagStart, tagEnd: this.position }
  }

  /**
   * The cursor runs over blanks while `contentEnd` stays behind the last other character, so
   * trailing blanks are not part of the event although the cursor may end behind them.
   */
  protected readPlain(flowIndent: number, inFlow: boolean, properties: NodeProperties): boolean {
    const start = this.position
    const first = this.at(start)
    if (isGap(first) || opensNoPlainScalar.has(first) || isFlowIndicator(first)) return false
    // `-1` and `:x` open a plain scalar, `- 1` does not.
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
        // `a#b` is one scalar, whereas `a #b` ends at `a`.
        if (isBlank(this.at(this.position - 1))) break
      } else if (inFlow && isFlowIndicator(char)) {
        break
      } else if (isBreak(char)) {
        // Line breaks are crossed on trial. If the next line with content does not continue the
        // scalar, the cursor returns to this line end, so that the following reader meets the
        // break itself.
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
    // The line of the last content decides, not the cursor's: it may have crossed a break and
    // stopped at a `:` without taking in more text.
    this.pushScalar(start, contentEnd, scalarStyle.plain, contentLine === startLine, properties)
    return true
  }

  protected pushScalar(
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

  /**
   * A start of -1 marks a node without text; `scalarText` reads it as the empty string and
   * `isBarePlain` rejects it.
   */
  protected pushEmpty(properties: NodeProperties): void {
    this.pushScalar(-1, -1, scalarStyle.plain, true, properties)
  }

  protected isBarePlain(eventIndex: number): boolean {
    const event = this.events[eventIndex]
    return (
      event?.type === eventType.scalar &&
      event.style === scalarStyle.plain &&
      event.start !== -1 &&
      event.tagStart === -1 &&
      event.anchorStart === -1
    )
  }

  protected snapshot(): Snapshot {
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

  /**
   * Leaves the events alone, which suits `readPlain`: it rewinds before it has pushed its own.
   */
  protected restorePlace(snapshot: Snapshot): void {
    this.position = snapshot.position
    this.line = snapshot.line
    this.lineStart = snapshot.lineStart
    this.lineIndent = snapshot.lineIndent
    this.firstTabInLine = snapshot.firstTabInLine
  }

  /**
   * Recorded comments are not rewound; `skipComment` ignores those it meets a second time.
   */
  protected restore(snapshot: Snapshot): void {
    this.restorePlace(snapshot)
    this.events.length = snapshot.eventsLength
  }
}
