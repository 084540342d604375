import { base64, bytesOf } from '../../../base/base64'

export const notResolved = Symbol('not resolved')

const prefix = 'tag:yaml.org,2002:'

interface TypeBase {
  tagName: string
  /** Whether the type writes this value. */
  identify?(value: unknown): boolean
}

export interface ScalarType extends TypeBase {
  kind: 'scalar'
  /** The first characters of the untagged plain scalars that the type may claim; absent when it claims none. */
  implicitFirstChars?: string
  /** `explicit`: the node carries the tag. */
  resolve(text: string, explicit: boolean): unknown
  represent?(value: unknown): string
}

/** A container is filled item by item, so that a cyclic alias finds it. */
export interface CollectionType extends TypeBase {
  kind: 'sequence' | 'mapping'
  create(): unknown
  /** A mapping's item is a pair of key and value. */
  addItem(container: unknown, item: unknown): void
  represent?(value: unknown): unknown
}

export type TagType = ScalarType | CollectionType

export const str: ScalarType = {
  tagName: `${prefix}str`,
  kind: 'scalar',
  resolve: (text) => text,
  identify: (value) => typeof value === 'string',
  represent: (value) => value as string,
}

const seq: CollectionType = {
  tagName: `${prefix}seq`,
  kind: 'sequence',
  create: () => [],
  addItem: (list, item) => (list as unknown[]).push(item),
  identify: Array.isArray,
  represent: (list) => list,
}

const map: CollectionType = {
  tagName: `${prefix}map`,
  kind: 'mapping',
  create: () => ({}),
  addItem: (object, item) => setMember(object as object, ...(item as [unknown, unknown])),
  identify: isPlainObject,
  represent: (object) => Object.entries(object as object),
}

function isPlainObject(value: unknown): boolean {
  if (typeof value !== 'object' || value === null) return false
  const prototype = Object.getPrototypeOf(value)
  return prototype === null || prototype === Object.prototype
}

/** The name that a key takes in a plain object. */
export const memberName = (key: unknown): string =>
  typeof key === 'object' && key !== null ? JSON.stringify(key) : String(key)

function setMember(object: object, key: unknown, value: unknown): void {
  const name = memberName(key)
  if (name === '__proto__') {
    // Assigning would change the object's prototype instead.
    Object.defineProperty(object, name, { value, enumerable: true, configurable: true, writable: true })
  } else {
    ;(object as Record<string, unknown>)[name] = value
  }
}

const nullTexts = new Set(['', '~', 'null', 'Null', 'NULL'])

const nullType: ScalarType = {
  tagName: `${prefix}null`,
  kind: 'scalar',
  implicitFirstChars: '~nN',
  resolve: (text) => (nullTexts.has(text) ? null : notResolved),
  identify: (value) => value === null,
  represent: () => 'null',
}

function boolType(trueTexts: string, falseTexts: string): ScalarType {
  const values = new Map([
    ...trueTexts.split(' ').map((text): [string, boolean] => [text, true]),
    ...falseTexts.split(' ').map((text): [string, boolean] => [text, false]),
  ])
  return {
    tagName: `${prefix}bool`,
    kind: 'scalar',
    implicitFirstChars: [...new Set([...values.keys()].map((text) => text[0]))].join(''),
    resolve: (text) => values.get(text) ?? notResolved,
    identify: (value) => typeof value === 'boolean',
    represent: String,
  }
}

const coreBool = boolType('true True TRUE', 'false False FALSE')
const extendedBool = boolType(
  'true True TRUE y Y yes Yes YES on On ON',
  'false False FALSE n N no No NO off Off OFF',
)

const implicitInt = /^(?:0o[0-7]+|0x[0-9a-fA-F]+|[-+]?[0-9]+)$/
const explicitInt = /^(?:[-+]?0b[0-1]+|[-+]?0o[0-7]+|[-+]?0x[0-9a-fA-F]+|[-+]?[0-9]+)$/

function resolveCoreInt(text: string, explicit: boolean): unknown {
  if (!(explicit ? explicitInt : implicitInt).test(text)) return notResolved
  const value = signed(text, Number)
  return Number.isFinite(value) ? value : notResolved
}

/** `Number` knows the prefixes 0b, 0o and 0x, but no sign before them. */
function signed(text: string, read: (digits: string) => number): number {
  if (text.startsWith('-')) return -read(text.slice(1))
  return read(text.startsWith('+') ? text.slice(1) : text)
}

const coreFloat = /^[-+]?(?:\.[0-9]+|[0-9]+(?:\.[0-9]*)?)(?:[eE][-+]?[0-9]+)?$/
const specialFloat = /^(?:[-+]?\.(?:inf|Inf|INF)|\.(?:nan|NaN|NAN))$/

function resolveCoreFloat(text: string): unknown {
  if (specialFloat.test(text)) {
    if (text.toLowerCase() === '.nan') return Number.NaN
    return text.startsWith('-') ? Number.NEGATIVE_INFINITY : Number.POSITIVE_INFINITY
  }
  return coreFloat.test(text) ? Number(text) : notResolved
}

function writeNumber(value: unknown): string {
  if (Number.isNaN(value)) return '.nan'
  if (value === Number.POSITIVE_INFINITY) return '.inf'
  if (value === Number.NEGATIVE_INFINITY) return '-.inf'
  return Object.is(value, -0) ? '-0.0' : String(value)
}

const isInt = (value: unknown) =>
  typeof value === 'bigint' || (Number.isInteger(value) && !Object.is(value, -0))

const coreInt: ScalarType = {
  tagName: `${prefix}int`,
  kind: 'scalar',
  implicitFirstChars: '-+0123456789',
  resolve: resolveCoreInt,
  identify: isInt,
  represent: String,
}

const coreFloatType: ScalarType = {
  tagName: `${prefix}float`,
  kind: 'scalar',
  implicitFirstChars: '-+.0123456789',
  resolve: resolveCoreFloat,
  identify: (value) => typeof value === 'number' && !isInt(value),
  represent: writeNumber,
}

// YAML 1.1 writes octal numbers with a bare 0, allows "_" between digits and counts minutes as 1:30.
const oldInt = /^[-+]?(?:0b[01_]+|0x[0-9a-fA-F_]+|0[0-7_]*|[1-9][0-9_]*(?::[0-5]?[0-9])*)$/
const oldFloat =
  /^[-+]?(?:[0-9][0-9_]*\.[0-9_]*(?:[eE][-+]?[0-9]+)?|\.[0-9][0-9_]*(?:[eE][-+]?[0-9]+)?|[0-9][0-9_]*(?::[0-5]?[0-9])+\.[0-9_]*)$/

const base60 = (text: string) => text.split(':').reduce((total, part) => total * 60 + Number(part), 0)

const extendedInt: ScalarType = {
  ...coreInt,
  resolve(text, explicit) {
    if (!oldInt.test(text)) return resolveCoreInt(text, explicit)
    return signed(text.replaceAll('_', ''), (digits) =>
      digits.includes(':') ? base60(digits) : Number(digits.replace(/^0(?=[0-7]+$)/, '0o')),
    )
  },
}

const extendedFloat: ScalarType = {
  ...coreFloatType,
  resolve: (text) =>
    oldFloat.test(text) ? signed(text.replaceAll('_', ''), base60) : resolveCoreFloat(text),
}

const date = /^([0-9][0-9][0-9][0-9])-([0-9][0-9])-([0-9][0-9])$/
const dateTime =
  /^([0-9]{4})-([0-9]{1,2})-([0-9]{1,2})(?:[Tt]|[ \t]+)([0-9]{1,2}):([0-9]{2}):([0-9]{2})(?:\.([0-9]*))?(?:[ \t]*(Z|([-+])([0-9]{1,2})(?::?([0-9]{2}))?))?$/

const timestamp: ScalarType = {
  tagName: `${prefix}timestamp`,
  kind: 'scalar',
  implicitFirstChars: '0123456789',
  resolve(text) {
    const match = date.exec(text) ?? dateTime.exec(text)
    if (!match) return notResolved
    const [year, month, day, hour = 0, minute = 0, second = 0] = match.slice(1, 7).map(Number)
    const fraction = Number(`0.${match[7] ?? 0}`)
    const time = Date.UTC(year!, month! - 1, day, hour, minute, second, Math.trunc(fraction * 1000))
    const offset = (Number(match[10] ?? 0) * 60 + Number(match[11] ?? 0)) * 60_000
    return new Date(match[9] === '-' ? time + offset : time - offset)
  },
  identify: (value) => value instanceof Date,
  represent: (value) => (value as Date).toISOString(),
}

/** Stands for the key "<<", whose value is merged into the mapping. */
export const mergeKey = Symbol('merge')

const merge: ScalarType = {
  tagName: `${prefix}merge`,
  kind: 'scalar',
  implicitFirstChars: '<',
  resolve: (text, explicit) => (text === '<<' || (explicit && text === '') ? mergeKey : notResolved),
}

const binary: ScalarType = {
  tagName: `${prefix}binary`,
  kind: 'scalar',
  resolve(text) {
    const digits = text.replace(/\s/g, '')
    if (!/^[A-Za-z0-9+/]*={0,2}$/.test(digits) || digits.length % 4 !== 0) return notResolved
    return bytesOf(digits)
  },
  identify: (value) => value instanceof Uint8Array,
  represent: (value) => base64(value as Uint8Array),
}

/** An ordered map and a list of pairs: both read as a list of [key, value]. */
const pairList = (name: string): CollectionType => ({
  tagName: `${prefix}${name}`,
  kind: 'sequence',
  create: () => [],
  addItem: (list, item) => (list as unknown[]).push(...Object.entries(item as object)),
})

const set: CollectionType = {
  tagName: `${prefix}set`,
  kind: 'mapping',
  create: () => new Set(),
  addItem: (container, item) => (container as Set<unknown>).add((item as [unknown])[0]),
  identify: (value) => value instanceof Set,
  represent: (value) => Array.from(value as Set<unknown>, (member) => [member, null]),
}

export interface YamlSchema {
  /** Untagged plain scalars take the first type that resolves them, else the string type. */
  tags: TagType[]
  defaultScalarTag: ScalarType
}

const schemaOf = (...tags: TagType[]): YamlSchema => ({ tags, defaultScalarTag: str })

export const coreSchema = schemaOf(str, seq, map, nullType, coreBool, coreInt, coreFloatType)

/** The dialect of documents, as `yamlDialect` has it for the quick reader. */
export const documentSchema = schemaOf(...coreSchema.tags, merge)

/** Also knows what YAML 1.1 readers make of a text, so that what is written reads the same everywhere. */
export const extendedSchema = schemaOf(
  str,
  seq,
  map,
  nullType,
  extendedBool,
  extendedInt,
  extendedFloat,
  timestamp,
  merge,
  binary,
  pairList('omap'),
  pairList('pairs'),
  set,
)

/** What an untagged plain scalar stands for, with the type that claims it. */
export function resolvePlain(text: string, schema: YamlSchema): { type: ScalarType; value: unknown } {
  const first = text[0]
  for (const type of schema.tags) {
    if (type.kind !== 'scalar' || type.implicitFirstChars === undefined) continue
    if (first !== undefined && !type.implicitFirstChars.includes(first)) continue
    const value = type.resolve(text, false)
    if (value !== notResolved) return { type, value }
  }
  return { type: schema.defaultScalarTag, value: schema.defaultScalarTag.resolve(text, false) }
}
