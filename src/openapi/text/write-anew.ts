import { firstComment } from './comments'
import { editLines } from './edit-lines'
import type { Notation } from './notation'
import type { Collection, Place } from './read-collection'
import { skipBlanks } from './read-flow'
import {
  writeBlock,
  writeFlow,
  writeFlowMember,
  writeItem,
  writeItemValue,
  writeMember,
  writeMemberValue,
} from './write-value'

/** A new entry for a collection, in its layout. */
export function writeEntry(
  { layout, indent }: Collection,
  key: string | undefined,
  value: unknown,
  notation: Notation,
): string {
  if (layout === 'block') {
    return key === undefined ? writeItem(value, notation, indent) : writeMember(key, value, notation, indent)
  }
  const margin = layout === 'lines' ? indent : undefined
  return key === undefined
    ? writeFlow(value, notation, margin)
    : writeFlowMember(key, value, notation, margin)
}

/**
 * The text for the place when it gets a new value: quotes and the comment beside the old one stay.
 *
 * @param left comments on lines of their own that stay as well
 */
export function writeAnew(
  text: string,
  place: Place,
  value: unknown,
  notation: Notation,
  left: string[] = [],
): string {
  const { start, end, holder, indent, layout } = place
  const content = skipBlanks(text, start, end)
  const above = text.slice(start, content)
  const old = text.slice(content, end)
  if (holder === 'root') {
    const inBrackets = /^[{[]/.test(old)
    const written = inBrackets ? undefined : writeBlock(value, notation, '')
    const lineEnds = old ? old.slice(old.trimEnd().length).replace(/[ \t]+/g, '') : notation.lineBreak
    return (
      above +
      (/[^\n]$/.test(above) ? notation.lineBreak : '') +
      (written ?? writeFlow(value, notation, inBrackets && old.includes('\n') ? '' : undefined)) +
      lineEnds
    )
  }
  const quoted = inQuotesOf(old, value)
  if (layout !== 'block') {
    const blank = holder === 'member' && !notation.json ? ' ' : ''
    return (above || blank) + (quoted ?? writeFlow(value, notation, layout === 'lines' ? indent : undefined))
  }
  const edited = holder === 'member' ? editLines(text.slice(start, end), value, indent) : undefined
  if (edited !== undefined) return edited
  const write = holder === 'member' ? writeMemberValue : writeItemValue
  const written = quoted ? ` ${quoted}` : write(value, notation, indent)
  const lines = left.map((comment) => notation.lineBreak + indent + notation.step + comment).join('')
  return written.replace(/\r?\n|$/, (lineEnd) => firstComment(text.slice(start, end)) + lines + lineEnd)
}

/** A text takes over the quotes of the one before it, unless it needs escapes or several lines. */
function inQuotesOf(old: string, value: unknown): string | undefined {
  if (typeof value !== 'string' || /[\p{C}\p{Zl}\p{Zp}]/u.test(value)) return undefined
  if (old.startsWith('"')) return JSON.stringify(value)
  return old.startsWith("'") ? `'${value.replaceAll("'", "''")}'` : undefined
}
