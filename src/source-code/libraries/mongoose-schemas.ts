import type { JsonObject } from '../../base/record'
import { sourceOf } from '../frameworks/handler-code'
import type { Native, Tracing } from '../program/natives'
import { type Field, fieldsIn, withFields } from '../program/shape'
import {
  isFalse,
  isNothing,
  isTrue,
  isUndefined,
  itemsOf,
  type Located,
  type Module,
  membersOf,
  object,
  oneOf,
  outside,
  plainTextOf,
  unknown,
  type Value,
} from '../program/values'
import { anything, boolean, each, format, integer, number, string } from '../types/basics'
import { orNull } from '../types/combined'
import { withSent } from '../types/given'
import { namesTakenOut } from './script-stores'

// What `new Schema({ … })` says of one kind of documents.

export const schema = 'mongoose.schema'

/** A field of a document. */
interface Column extends Field {
  /** Results leave it out unless a query names it. */
  isHidden?: boolean
  /** What it refers to: a model or its name. */
  to?: Value | undefined
}

/** What a program says of one kind of documents: `new Schema({ … }, { timestamps: true })`. */
export interface Kind {
  columns: Map<string, Column>
  /** The key of each, and what Mongoose counts its changes with. */
  hasId: boolean
  hasVersion: boolean
  /** Members that are computed, by what computes them. */
  virtuals: Map<string, Value>
  /** Other documents, which a query may bring along: `schema.virtual('cars', { ref: 'Car', … })` */
  apart: Map<string, { to: Value; isOne: boolean }>
  /** What tells apart the documents of models that were made of this one's, and the names of these models. */
  variantKey: string
  variants: string[]
  /** Functions of the program that documents have, and those of their model. */
  methods: Located<'object'>
  statics: Located<'object'>
  /** How a document is written: `toJSON: { virtuals: true, transform }`. */
  showsVirtuals: boolean
  without: Set<string>
  isRenamed: boolean
  /** The fields as the program writes them, with marks of its own. */
  said: ReadonlyMap<string, Value>
  module: Module
}

export const kindIn = (value: Value | undefined): Kind | undefined => {
  const one = oneOf(value)
  return one.is === 'outside' && one.path === schema ? (one.data as Kind) : undefined
}

const basics: Record<string, JsonObject> = {
  ...each('String string ObjectId Oid UUID', string),
  ...each('Number number Double', number),
  ...each('Int32 BigInt Long', integer),
  ...each('Boolean boolean Bool', boolean),
  ...each('Date date', format('date-time')),
  Decimal128: { type: 'object', properties: { $numberDecimal: string }, required: ['$numberDecimal'] },
  ...each('Map Object', { type: 'object', additionalProperties: true }),
  Array: { type: 'array', items: anything },
  Mixed: anything,
  Buffer: {
    type: 'object',
    properties: { type: string, data: { type: 'array', items: integer } },
    required: ['type', 'data'],
  },
}

/** Also as a list: `[String]`, `[reviewSchema]`, `[{ type: ObjectId, ref: 'User' }]` */
export function columnOf(value: Value): Column {
  const one = oneOf(value)
  if (one.is === 'list') {
    const [first] = one.items
    const { schema: items, to } = first ? columnOf(first) : { schema: anything, to: undefined }
    return { schema: { type: 'array', items: withOwnKey(items, first) }, isNeeded: false, isGiven: true, to }
  }
  const kind = kindIn(one)
  if (kind) return { schema: documentOf(kind, false), isNeeded: false, isGiven: false }
  const named = one.is === 'outside' ? one.path.split('.').at(-1) : plainTextOf(one)
  if (named !== undefined) return { schema: basics[named] ?? {}, isNeeded: false, isGiven: named === 'Array' }
  const said = membersOf(one)
  const type = said.get('type')
  // A field may be called `type` itself.
  if (!type || membersOf(type).has('type')) {
    // `{ _id: false, street: String }`
    const fields = [...said].flatMap(([name, inner]): [string, Column][] =>
      isFalse(inner) ? [] : [[name, columnOf(inner)]],
    )
    return {
      schema: said.size > 0 ? withFields({ type: 'object' }, fields) : one.is === 'object' ? anything : {},
      isNeeded: fields.some(([, field]) => field.isNeeded),
      isGiven: fields.some(([, field]) => field.isGiven),
    }
  }
  const held = columnOf(type)
  const [choices, usual, needed] = ['enum', 'default', 'required'].map((name) => said.get(name))
  const listed = membersOf(choices).get('values') ?? choices
  const names = (listed?.is === 'list' ? listed.items : [...membersOf(listed).values()]).map(plainTextOf)
  const isNeeded = isTrue(needed) || isTrue(itemsOf(needed)[0])
  const each = said.get('of')
  const schema = {
    ...held.schema,
    ...(names.length > 0 && !names.includes(undefined) && { enum: names }),
    ...(each && { additionalProperties: columnOf(each).schema }),
  }
  // `default: null`
  const isNullAtFirst = isNothing(usual) && !isUndefined(usual)
  return {
    schema: isNullAtFirst ? withSent(orNull(schema), schema) : schema,
    isNeeded: isNeeded && !usual,
    isGiven: held.isGiven || (usual !== undefined && !isUndefined(usual)),
    isHidden: isFalse(said.get('select')),
    to: said.get('ref') ?? held.to,
  }
}

/** Each of several documents within another one has a key: `reviews: [{ stars: Number }]`. */
function withOwnKey(schema: JsonObject, written: Value | undefined): JsonObject {
  const said = membersOf(written)
  const isDocument = said.size > 0 && (!said.has('type') || membersOf(said.get('type')).has('type'))
  return isDocument && !said.has('_id')
    ? withFields(schema, [['_id', given(string)], ...fieldsIn(schema)])
    : schema
}

export const given = (schema: JsonObject): Column => ({ schema, isNeeded: false, isGiven: true })

/** A document with all that a query gives unless it names more. */
export function documentOf(kind: Kind, isWhole = true): JsonObject {
  const own = [...kind.columns].filter(([, one]) => !one.isHidden)
  return withFields({ type: 'object' }, [
    ...(kind.hasId ? [['_id', given(string)] as [string, Column]] : []),
    ...own,
    ...(isWhole && kind.hasVersion ? [['__v', given(integer)] as [string, Column]] : []),
  ])
}

export const makeKind: Native = ({ args: [fields, options], tracer, module }) => {
  // `new Schema(other.obj)`, `SchemaFactory.createForClass(User)`
  const above = kindIn(fields)
  const said = membersOf(options)
  const columns = above
    ? new Map(above.columns)
    : new Map([...membersOf(fields)].map(([name, one]) => [name, columnOf(one)] as const))
  const kind: Kind = {
    columns,
    hasId: !isFalse(said.get('_id')) && !columns.has('_id'),
    hasVersion: !isFalse(said.get('versionKey')),
    virtuals: new Map(),
    apart: new Map(),
    variantKey: plainTextOf(said.get('discriminatorKey')) ?? '__t',
    variants: [],
    methods: object([]),
    statics: object([]),
    showsVirtuals: false,
    without: new Set(),
    isRenamed: false,
    said: above?.said ?? membersOf(fields),
    module,
  }
  const times = said.get('timestamps')
  if (times && !isFalse(times))
    for (const usual of ['createdAt', 'updatedAt']) {
      const own = membersOf(times).get(usual)
      if (!isFalse(own)) columns.set(plainTextOf(own) ?? usual, given(format('date-time')))
    }
  noteWriting(tracer, kind, said.get('toJSON'))
  for (const name of ['methods', 'statics'] as const)
    for (const [key, does] of membersOf(said.get(name))) kind[name].members.set(key, does)
  for (const [name, does] of membersOf(said.get('virtuals'))) {
    noteApart(kind, name, membersOf(does).get('options'))
    if (!kind.apart.has(name)) kind.virtuals.set(name, membersOf(does).get('get') ?? unknown)
  }
  return outside(schema, { data: kind })
}

export function noteApart({ apart }: Kind, name: string, options: Value | undefined): void {
  const said = membersOf(options)
  const to = said.get('ref')
  if (to) apart.set(name, { to, isOne: isTrue(said.get('justOne')) })
}

/** @param how options for that, or a function that does it */
export function noteWriting(tracer: Tracing, kind: Kind | undefined, how: Value | undefined): void {
  if (!kind || !how) return
  const said = membersOf(how)
  kind.showsVirtuals ||= isTrue(said.get('virtuals')) || isTrue(said.get('getters'))
  if (isFalse(said.get('versionKey'))) kind.without.add('__v')
  const one = oneOf(said.get('transform') ?? how)
  if (one.is !== 'function') return
  for (const name of namesTakenOut(tracer, one)) kind.without.add(name)
  const source = sourceOf(tracer, one)
  kind.isRenamed ||= /\.id\s*=\s*\w+\._id\b/.test(source)
  // `if (schema.paths[path].options.private) …`: fields may be marked.
  for (const [, mark] of source.matchAll(/\.options\.(\w+)/g))
    for (const [name, field] of kind.said) if (isTrue(membersOf(field).get(mark!))) kind.without.add(name)
}
