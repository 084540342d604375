import { type DumpOptions, dump } from 'js-yaml'
import { memberNames as allNames } from '../../base/members'
import { isRecord, type JsonObject } from '../../base/record'
import { type Notation, readNotation } from './notation'

/** Members with a value: one that is undefined is not there, as in JSON. */
export const memberNames = (value: JsonObject): string[] =>
  allNames(value).filter((name) => value[name] !== undefined)

/**
 * The value in brackets.
 *
 * @param margin the indentation of the line that the value begins on; undefined keeps the value on one line
 */
export function writeFlow(value: unknown, notation: Notation, margin?: string): string {
  const inner = margin === undefined ? undefined : margin + notation.step
  let entries: string[]
  if (Array.isArray(value)) entries = value.map((item) => writeFlow(item, notation, inner))
  else if (isRecord(value)) {
    entries = memberNames(value).map((name) => writeFlowMember(name, value[name], notation, inner))
  } else return writeFlowScalar(value, notation)

  const [open, close] = Array.isArray(value) ? (['[', ']'] as const) : (['{', '}'] as const)
  if (entries.length === 0) return `${open}${close}`
  const padding = notation.padding[open]
  if (inner === undefined) return open + padding + entries.join(`,${notation.space}`) + padding + close
  const { lineBreak } = notation
  return open + lineBreak + inner + entries.join(`,${lineBreak}${inner}`) + lineBreak + margin + close
}

/** As `JSON.stringify` does it, but with members in their order. */
export const writeJson = (value: unknown, indent: number): string =>
  writeFlow(
    value,
    indent > 0 ? { ...json, step: ' '.repeat(indent), space: ' ' } : json,
    indent > 0 ? '' : undefined,
  )

const json = readNotation('{"":0}')

export function writeFlowMember(name: string, value: unknown, notation: Notation, margin?: string): string {
  const comments = margin === undefined ? undefined : notation.movedComments?.(value, margin)
  const moved = margin === undefined ? undefined : notation.movedText?.(value, 'lines', margin)
  const written = moved ?? notation.space + writeFlow(value, notation, margin)
  return (comments ?? '') + writeFlowKey(name, notation) + written
}

export const writeFlowKey = (name: string, notation: Notation): string =>
  `${writeFlowScalar(name, notation)}:`

function writeFlowScalar(value: unknown, notation: Notation): string {
  if (Number.isInteger(value)) return notation.digitsOf(value as number)
  if (notation.json) return JSON.stringify(value) ?? 'null'
  return dump([value ?? null], { flowLevel: 0, ...styleOf(notation) }).slice(1, -2)
}

/** The entries of a YAML block, the first without its indentation. Nothing for what has no entries. */
export function writeBlock(value: unknown, notation: Notation, indent: string): string | undefined {
  let entries: string[] = []
  if (Array.isArray(value)) entries = value.map((item) => writeItem(item, notation, indent))
  else if (isRecord(value)) {
    entries = memberNames(value).map((name) => writeMember(name, value[name], notation, indent))
  }
  return entries.length > 0 ? entries.join(notation.lineBreak + indent) : undefined
}

export const writeMember = (name: string, value: unknown, notation: Notation, indent: string): string =>
  (notation.movedComments?.(value, indent) ?? '') +
  writeKey(name, notation, indent) +
  writeMemberValue(value, notation, indent)

/** @param isLong whether the name takes two lines, "? name" and ":"; a very long one always does */
export function writeKey(name: string, notation: Notation, indent: string, isLong = false): string {
  if (notation.bareCodes && !isLong && /^[1-5]\d\d$/.test(name)) return `${name}:`
  const written = dump({ [name]: 0 }, styleOf(notation)).slice(0, -3)
  const lines = isLong && !written.startsWith('? ') ? `? ${written.slice(0, -1)}\n:` : written
  return lines.replace('\n', notation.lineBreak + indent)
}

export const writeItem = (value: unknown, notation: Notation, indent: string): string =>
  `-${writeItemValue(value, notation, indent)}`

/** What follows the colon of a member with this indentation. */
export function writeMemberValue(value: unknown, notation: Notation, indent: string): string {
  const moved = notation.movedText?.(value, 'block', indent)
  if (moved !== undefined) return moved
  if (notation.listsInBrackets && isShortList(value)) return ` ${writeFlow(value, notation)}`
  const inner = indent + (Array.isArray(value) ? notation.itemStep : notation.step)
  const block = writeBlock(value, notation, inner)
  return block === undefined ? ` ${writeScalar(value, notation, indent)}` : notation.lineBreak + inner + block
}

/** Names and numbers that fit on a line. */
const isShortList = (value: unknown): boolean =>
  Array.isArray(value) &&
  value.every((item) => typeof item !== 'object' || item === null) &&
  value.join(', ').length <= 60 &&
  !/\n/.test(value.join())

/** What follows the dash of an item with this indentation. */
export const writeItemValue = (value: unknown, notation: Notation, indent: string): string =>
  ` ${writeBlock(value, notation, `${indent}  `) ?? writeScalar(value, notation, indent)}`

/** Anything without entries: [] and {} too. */
function writeScalar(value: unknown, notation: Notation, indent: string): string {
  if (Number.isInteger(value)) return notation.digitsOf(value as number)
  // As a block it would lay claim to all blank lines that follow.
  if (typeof value === 'string' && /(?:^|\n)\n$/.test(value)) return JSON.stringify(value)
  return dump({ k: value ?? null }, { ...styleOf(notation), indent: notation.step.length })
    .slice('k: '.length, -1)
    .replace(/\n(.?)/g, (_, next: string) => notation.lineBreak + (next && indent + next))
}

const styleOf = (notation: Notation): DumpOptions => ({ lineWidth: -1, quotingType: notation.quote })
