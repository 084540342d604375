/*
 * Edits a JSON text at the offsets of its parsed nodes, because parsing and printing it again
 * would lose comments and layout. `editJson` finds the member by its keys and then removes it,
 * overwrites its value, or inserts it into the deepest object that exists already. The offsets
 * belong to the text that was parsed, so each edit has to be worked out against that text, not
 * against a half-edited one.
 */
import {
  createScanner,
  findNodeAtLocation,
  getNodeValue,
  type Node,
  type ParseError,
  parseTree,
} from 'jsonc-parser'

/** The content of a JSON text that may hold comments. Fails for one that is broken. */
export function readJson(text: string): unknown {
  return text.trim() ? getNodeValue(treeOf(text)) : {}
}

function treeOf(text: string): Node {
  const errors: ParseError[] = []
  // The parser carries on after an error and still returns a tree, so the list of errors has to be
  // looked at as well.
  const tree = parseTree(text, errors, { allowTrailingComma: true })
  if (!tree || errors.length > 0) {
    const line = text.slice(0, errors[0]?.offset ?? 0).split('\n').length
    throw new Error(`The JSON is broken in line ${line}.`)
  }
  return tree
}

/** Sets the member at the end of the keys, or takes it away. All else stays, character for character. */
export function editJson(text: string, keys: readonly string[], value: unknown): string {
  if (!text.trim()) return value === undefined ? text : `${JSON.stringify(nested(keys, value), null, 2)}\n`
  const tree = treeOf(text)
  const found = findNodeAtLocation(tree, [...keys])
  // `found` is the value; its parent is the member with key and value. The keys must not be empty,
  // since the root has no such parent.
  if (value === undefined) return found ? withoutMember(text, found.parent!) : text
  if (found) return replaced(text, found.offset, found.length, written(text, found.parent!, value))

  // Climbs until something exists; the root does at depth 0, so the loop ends. For the keys a, b,
  // c where only a exists, depth goes from 2 to 1, and a receives the member b with `{ c: value
  // }`.
  let depth = keys.length - 1
  while (!findNodeAtLocation(tree, keys.slice(0, depth))) depth--
  const holder = findNodeAtLocation(tree, keys.slice(0, depth))!
  if (holder.type !== 'object') throw new Error(`"${keys[depth - 1]}" holds no object there.`)
  return withMember(text, holder, keys[depth]!, nested(keys.slice(depth + 1), value))
}

const nested = (keys: readonly string[], value: unknown): unknown =>
  keys.reduceRight((inner, key) => ({ [key]: inner }), value)

const replaced = (text: string, offset: number, length: number, by: string): string =>
  text.slice(0, offset) + by + text.slice(offset + length)

/**
 * Without a line break before the offset, -1 + 1 gives 0, the start of the text.
 */
const lineStart = (text: string, offset: number): number => text.lastIndexOf('\n', offset - 1) + 1
const indentAt = (text: string, offset: number): string =>
  /^[ \t]*/.exec(text.slice(lineStart(text, offset)))![0]

/** The value as it stands behind the key of `member`. */
function written(text: string, member: Node, value: unknown): string {
  const indent = indentAt(text, member.offset)
  const eol = text.includes('\r\n') ? '\r\n' : '\n'
  return JSON.stringify(value, null, indent.includes('\t') ? '\t' : 2).replaceAll('\n', eol + indent)
}

function withMember(text: string, holder: Node, name: string, value: unknown): string {
  const eol = text.includes('\r\n') ? '\r\n' : '\n'
  const outer = indentAt(text, holder.offset)
  const last = holder.children?.at(-1)
  const isOnOwnLine = last && !text.slice(lineStart(text, last.offset), last.offset).trim()
  const unit = /^\t/m.test(text) ? '\t' : '  '
  const indent = isOnOwnLine ? indentAt(text, last.offset) : outer + unit
  // Printed inside an object to get the key quoted; the cut drops `{` and `}` with their line
  // breaks. Each line left begins with one unit, which the next step swaps for the real indent.
  const member = JSON.stringify({ [name]: value }, null, unit).slice(2, -2)
  const lines = member.split('\n').map((line) => eol + indent + line.slice(unit.length))

  const closing = holder.offset + holder.length - 1
  const contentEnd = text.slice(0, closing).trimEnd().length
  const space = text.slice(contentEnd, closing)
  const tail = space.includes('\n') ? space : eol + outer
  const lastEnd = last ? last.offset + last.length : contentEnd
  // The comma goes right behind the last value and the new lines behind `contentEnd`, so a comment
  // after that value keeps its place. A trailing comma that is there already serves instead.
  const comma = last && commaAfter(text, lastEnd) === undefined ? ',' : ''
  return (
    text.slice(0, lastEnd) +
    comma +
    text.slice(lastEnd, contentEnd) +
    lines.join('') +
    tail +
    text.slice(closing)
  )
}

function withoutMember(text: string, member: Node): string {
  const siblings = member.parent!.children!
  const before = siblings[siblings.indexOf(member) - 1]
  let end = member.offset + member.length
  const comma = commaAfter(text, end)
  if (comma !== undefined) end = comma + 1

  // A line of its own goes with it; a comment behind it stays.
  const start = lineStart(text, member.offset)
  const isAlone = !text.slice(start, member.offset).trim()
  const rest = /^[ \t]*\r?\n/.exec(text.slice(end))
  const from = isAlone && rest ? start : member.offset
  const to = isAlone && rest ? end + rest[0].length : end
  const shorter = text.slice(0, from) + text.slice(to)

  // Once the last member is gone, the comma before it would be left trailing, which strict JSON
  // forbids. It stands ahead of the cut, so its offset still fits the shortened text.
  const isLast = comma === undefined && before
  const idle = isLast ? commaAfter(text, before.offset + before.length) : undefined
  return idle === undefined ? shorter : replaced(shorter, idle, 1, '')
}

/** Where the comma stands that follows a member, comments in between passed over. */
function commaAfter(text: string, offset: number): number | undefined {
  // `true` makes the scanner skip blanks and comments, so a comma inside a comment doesn't count.
  const scanner = createScanner(text, true)
  scanner.setPosition(offset)
  scanner.scan()
  return text[scanner.getTokenOffset()] === ',' ? scanner.getTokenOffset() : undefined
}
