import { type JsonObject, listOf, recordOf } from '../../base/record'
import { sourceOf } from '../frameworks/handler-code'
import {
  type Call,
  type Knowledge,
  methodsOf,
  type Native,
  type Property,
  type Tracing,
} from '../program/natives'
import { once } from '../program/once'
import { type Field, fieldsIn, withFields } from '../program/shape'
import {
  isFalse,
  isNothing,
  isTrue,
  isUndefined,
  itemsOf,
  type Located,
  list,
  type Module,
  membersOf,
  object,
  oneOf,
  outside,
  plainTextOf,
  shaped,
  type Typed,
  unknown,
  type Value,
} from '../program/values'
import { anything, boolean, each, format, integer, isAnything, number, string } from '../types/basics'
import { anyOf, orNull } from '../types/combined'
import { withSent } from '../types/given'
import { isEmpty } from '../types/left-open'
import { schemasOf } from '../types/schemas'
import { holdsPart, keeping, namesTakenOut } from './script-stores'

// Mongoose: schemas say what documents hold, queries which of it they want, and a schema how that is written as JSON.

const schema = 'mongoose.schema'
const model = 'mongoose.Model'

/** A field of a document. */
interface Column extends Field {
  /** Results leave it out unless a query names it. */
  isHidden?: boolean
  /** What it refers to: a model or its name. */
  to?: Value | undefined
}

/** What a program says of one kind of documents: `new Schema({ … }, { timestamps: true })`. */
interface Kind {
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

const kindIn = (value: Value | undefined): Kind | undefined => {
  const one = oneOf(value)
  return one.is === 'outside' && one.path === schema ? (one.data as Kind) : undefined
}

// ---- Fields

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
function columnOf(value: Value): Column {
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

const given = (schema: JsonObject): Column => ({ schema, isNeeded: false, isGiven: true })

/** A document with all that a query gives unless it names more. */
function documentOf(kind: Kind, isWhole = true): JsonObject {
  const own = [...kind.columns].filter(([, one]) => !one.isHidden)
  return withFields({ type: 'object' }, [
    ...(kind.hasId ? [['_id', given(string)] as [string, Column]] : []),
    ...own,
    ...(isWhole && kind.hasVersion ? [['__v', given(integer)] as [string, Column]] : []),
  ])
}

const makeKind: Native = ({ args: [fields, options], tracer, module }) => {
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

function noteApart({ apart }: Kind, name: string, options: Value | undefined): void {
  const said = membersOf(options)
  const to = said.get('ref')
  if (to) apart.set(name, { to, isOne: isTrue(said.get('justOne')) })
}

/** @param how options for that, or a function that does it */
function noteWriting(tracer: Tracing, kind: Kind | undefined, how: Value | undefined): void {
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

// ---- Models

interface Model {
  name: string
  kind?: Kind | undefined
  /** `Model<User>`, where only a type says what it holds. */
  typed?: Typed | undefined
}

/** By their names: `mongoose.model('User')` gives the one that another file has made. */
const models = once((): Map<string, Model> => new Map())

const makeModel: Native = ({ tracer, args: [name, of], types: [typed] }) => {
  const known = models(tracer)
  const said = plainTextOf(name) ?? ''
  const kind = kindIn(of)
  if (kind || typed) known.set(said, { name: said, kind, typed })
  return outside(model, { data: said })
}

/** `Event.discriminator('Sale', new Schema({ price: Number }))`: documents beside those of `Event`, with more fields. */
const makeVariant: Native = ({ tracer, self, args: [name, of, options] }) => {
  const [above, own] = [modelBehind(tracer, self)?.kind, kindIn(of)]
  const said = plainTextOf(name)
  above?.variants.push(said ?? '')
  if (!above || !own || said === undefined) return unknown
  const value = plainTextOf(membersOf(options).get('value') ?? options) ?? said
  const kind: Kind = {
    ...above,
    columns: new Map([...above.columns, ...own.columns, [above.variantKey, given({ const: value })]]),
    virtuals: new Map([...above.virtuals, ...own.virtuals]),
    methods: object([...above.methods.members, ...own.methods.members]),
    statics: object([...above.statics.members, ...own.statics.members]),
    variants: [],
  }
  models(tracer).set(said, { name: said, kind })
  return outside(model, { data: said })
}

function modelBehind(tracer: Tracing, value: Value | undefined): Model | undefined {
  const one = oneOf(value)
  if (one.is === 'text') return models(tracer).get(one.text)
  if (one.is === 'function') return modelBehind(tracer, tracer.call(one, [], one.scope.module))
  if (one.is !== 'outside') return undefined
  const known = typeof one.data === 'string' ? models(tracer).get(one.data) : undefined
  const [typed] = one.types ?? []
  return known ?? (typed && { name: '', typed })
}

/** The model that is asked, or that makes a document: `new User({ … })`. */
const modelOf = ({ tracer, self, data, types: [typed] }: Call): Model | undefined =>
  modelBehind(tracer, self) ??
  (typeof data === 'string' ? models(tracer).get(data) : typed && { name: '', typed })

// ---- Questions

interface Question {
  of: Model
  /** The fields that it names, and those that it leaves out. */
  names: ReadonlyMap<string, boolean>
  /** Those whose documents come with it, each asked for in its turn. */
  related: ReadonlyMap<string, Question['names']>
  /** Plain data, which no schema writes. */
  isLean: boolean
  isOpen: boolean
}

const asked = Symbol('question')
const questionIn = (found: JsonObject): Question | undefined =>
  (found as { [asked]?: Question })[asked] ??
  listOf(found.anyOf)
    .map((one) => questionIn(recordOf(one)))
    .find(Boolean)

/** `'name -_id'`, `{ name: 1, _id: 0 }`, `['name']` */
function namesIn(value: Value | undefined): [string, boolean][] | undefined {
  const one = oneOf(value)
  if (!value || isNothing(value)) return []
  if (one.is === 'object')
    return [...one.members].map(([name, is]) => [name, !(is.is === 'constant' && !is.value)])
  const words = (one.is === 'list' ? one.items : [one]).map(plainTextOf)
  if (words.includes(undefined)) return undefined
  return words
    .flatMap((said) => said!.split(/\s+/).filter(Boolean))
    .map((name) => (name.startsWith('-') ? [name.slice(1), false] : [name, true]))
}

/** A document as a question gives it. */
function rowOf(tracer: Tracing, question: Question, depth = 0): JsonObject {
  const { of, names, related, isLean, isOpen } = question
  const { kind, typed } = of
  if (kind && kind.variants.length > 0) {
    const variants = kind.variants.map((name) => models(tracer).get(name))
    const plain = { ...of, kind: { ...kind, variants: [] } }
    return anyOf([
      rowOf(tracer, { ...question, of: plain, isOpen: isOpen || variants.includes(undefined) }, depth),
      ...variants.flatMap((one) => (one ? [rowOf(tracer, { ...question, of: one }, depth)] : [])),
    ])
  }
  const schemas = schemasOf(tracer)
  const all =
    kind && kind.columns.size > 0
      ? toldBetter(documentOf(kind), typed && schemas.resolved(schemas.ofType(typed)))
      : typed
        ? withKey(schemas.resolved(schemas.ofType(typed)), hasTimes(tracer, typed))
        : {}
  if (!all.properties) return all
  const hidden = [...(kind?.columns ?? [])].filter(([name, one]) => one.isHidden && names.has(`+${name}`))
  const isChosen = [...names].some(([name, is]) => is && name !== '_id' && !name.startsWith('+'))
  const isKept = (name: string) => names.get(name) ?? (!isChosen || name === '_id')
  const fields = new Map<string, Field>(
    [...fieldsIn(all), ...hidden].filter(([name]) => isKept(name) || names.has(`+${name}`)),
  )
  let isRead = true
  for (const [name, inner] of depth > 3 ? [] : related) {
    const field = fields.get(name)
    const apart = kind?.apart.get(name)
    const to = modelBehind(tracer, kind?.columns.get(name)?.to ?? apart?.to)
    // `.populate('items.product')`
    isRead &&= !kind || apart !== undefined || kind.columns.has(name)
    const row = to
      ? rowOf(tracer, { of: to, names: inner, related: new Map(), isLean, isOpen: false }, depth + 1)
      : {}
    if (field)
      fields.set(name, {
        ...field,
        schema: field.schema.type === 'array' ? { type: 'array', items: row } : row,
      })
    else if (apart && (isLean || kind?.showsVirtuals))
      fields.set(name, given(apart.isOne ? orNull(row) : { type: 'array', items: row }))
  }
  if (kind && !isLean) writeAnew(tracer, kind, all, fields)
  const row = withFields({ type: 'object' }, [...fields])
  const isPart = isOpen || !isRead || [...names.keys()].some((name) => name.includes('.'))
  if (isPart) return { ...row, 'x-discovery-incomplete': ['properties'] }
  const isPlain = names.size === 0 && related.size === 0 && !isLean && of.name !== ''
  return isPlain ? schemas.named(of.name, row) : row
}

/** Where a schema says no more than that there is something, the type that the program has for it may say more. */
function toldBetter(schema: JsonObject, typed: JsonObject | undefined): JsonObject {
  const types = recordOf(typed?.properties)
  const isVague = (one: JsonObject): boolean =>
    isAnything(one) ||
    (one.type === 'array' && isVague(recordOf(one.items))) ||
    one.additionalProperties === true
  return withFields(
    schema,
    fieldsIn(schema).map(([name, field]) => {
      const told = recordOf(types[name])
      const isChoice = field.schema.type === 'string' && !field.schema.enum && told.enum !== undefined
      return [
        name,
        isEmpty(told) || !(isChoice || isVague(field.schema)) ? field : { ...field, schema: told },
      ]
    }),
  )
}

/** What a type of the program leaves out, since each document has it. */
const withKey = (schema: JsonObject, hasTimes = false): JsonObject => {
  const fields = new Map(fieldsIn(schema))
  if (fields.size === 0) return schema
  return withFields(schema, [
    ['_id', fields.get('_id') ?? given(string)],
    ...[...fields].filter(([name]) => name !== '_id' && name !== '__v'),
    ...(hasTimes ? ['createdAt', 'updatedAt'] : []).flatMap((name): [string, Field][] =>
      fields.has(name) ? [] : [[name, given(format('date-time'))]],
    ),
    ['__v', given(integer)],
  ])
}

/** `@Schema({ timestamps: true }) class User`, `type UserDocument = HydratedDocument<User>` */
const hasTimes = (tracer: Tracing, typed: Typed): boolean => {
  const meaning = tracer.meanings.of(typed)
  if (meaning.is === 'foreign') return meaning.of.some((one) => hasTimes(tracer, one))
  return (
    meaning.is === 'defined' &&
    meaning.code.marks.some(
      ({ name, args }) => name === 'Schema' && /"timestamps"/.test(JSON.stringify(args)),
    )
  )
}

function writeAnew(tracer: Tracing, kind: Kind, whole: JsonObject, fields: Map<string, Field>): void {
  // `schema.methods.toJSON = function () { … }`
  noteWriting(tracer, kind, kind.methods.members.get('toJSON'))
  if (kind.showsVirtuals) {
    for (const [name, does] of kind.virtuals) {
      const value = does.is === 'function' ? computed(tracer, kind, does, whole) : undefined
      if (value) fields.set(name, given(schemasOf(tracer).ofValue(value)))
    }
  }
  if (fields.has('_id') && (kind.showsVirtuals || kind.isRenamed)) fields.set('id', given(string))
  for (const name of kind.without) fields.delete(name)
}

const computed = (tracer: Tracing, { module }: Kind, does: Located<'function'>, whole: JsonObject): Value =>
  tracer.call({ ...does, self: shaped(whole) }, [], module)

const answer = (tracer: Tracing, question: Question, mayBeNone = false): Value => {
  const row = { ...rowOf(tracer, question), [asked]: question } as JsonObject
  // A document may have got more than its schema says.
  return { is: 'shaped', schema: mayBeNone ? orNull(row) : row, isTyped: true }
}

const isOfOne = /^(?:find(?:One|ById)(?:And\w+)?|exists)$/

/** `User.find(filter, 'name')`, `User.findById(id, null, { lean: true })` */
function ask(call: Call, name = ''): Value {
  const { tracer, args } = call
  const of = modelOf(call)
  if (!of || (of.kind?.columns.size === 0 && !of.typed)) return unknown
  const isChange = /And/.test(name)
  const options = membersOf(args[/And(?:Delete|Remove)/.test(name) ? 1 : 2])
  const fields = /^find/.test(name) && !isChange ? args[1] : options.get('projection')
  const said = namesIn(fields ?? options.get('select'))
  const question = {
    of,
    names: new Map(said),
    related: new Map(),
    isLean: isTrue(options.get('lean')),
    isOpen: !said,
  }
  const isFirst = isOfOne.test(name) && !isTrue(options.get('upsert')) && args.some((one) => holdsPart(one))
  return answer(tracer, question, isFirst)
}

/** What a step says of a question that has been asked: `.select('name')`, `.populate('owner')`, `.lean()` */
const then =
  (change: (question: Question, call: Call) => Partial<Question>, isThere = false): Native =>
  (call) => {
    const again = (value: Value): Value => {
      const one = oneOf(value)
      const question = one.is === 'shaped' ? questionIn(one.schema) : undefined
      if (one.is !== 'shaped' || !question) return value
      const mayBeNone =
        !isThere && (listOf(one.schema.type).includes('null') || one.schema.anyOf !== undefined)
      return answer(call.tracer, { ...question, ...change(question, call) }, mayBeNone)
    }
    const self = oneOf(call.self)
    return self.is === 'list' ? list(self.items.map(again), self.open) : again(self)
  }

const selected = then(({ names, isOpen }, { args: [said] }) => {
  const more = namesIn(said)
  return { names: new Map([...names, ...(more ?? [])]), isOpen: isOpen || !more }
})

/** `'owner'`, `'owner reviews'`, `{ path: 'owner', select: 'name' }`, or several of these */
const populated = then(({ related, isOpen }, { args: [what, fields] }) => {
  const all = new Map(related)
  let isRead = true
  for (const one of what?.is === 'list' ? what.items : [what]) {
    const said = membersOf(one)
    const path = plainTextOf(said.get('path') ?? one)
    const names = namesIn(said.get('select') ?? fields)
    isRead &&= path !== undefined && names !== undefined && !said.has('populate')
    for (const name of path?.split(/\s+/) ?? []) all.set(name, new Map(names))
  }
  return { related: all, isOpen: isOpen || !isRead }
})

const steps: Record<string, Native> = {
  ...each('select projection', selected),
  populate: populated,
  lean: then(() => ({ isLean: true })),
  toObject: then(() => ({ isLean: true }), true),
  orFail: then(() => ({}), true),
}

/** `user.id`, `user._doc`, and what the schema's own functions give. */
const ofDocument: Property = (self, tracer, name) => {
  const one = oneOf(self)
  const question = one.is === 'shaped' ? questionIn(one.schema) : undefined
  const kind = question?.of.kind
  if (!question) return undefined
  if (name === 'id') return shaped(string)
  if (name === '_doc') return answer(tracer, { ...question, isLean: true })
  const own = kind?.methods.members.get(name)
  if (own?.is === 'function') return { ...own, self: one }
  const does = kind?.virtuals.get(name)
  return kind && does?.is === 'function' ? computed(tracer, kind, does, documentOf(kind)) : undefined
}

const result = (fields: JsonObject): Native => {
  const found = shaped({ type: 'object', properties: fields, required: Object.keys(fields) })
  return () => found
}
const changedSome = result({
  acknowledged: boolean,
  modifiedCount: integer,
  upsertedId: { type: ['string', 'null'] },
  upsertedCount: integer,
  matchedCount: integer,
})

/** What requests bring for a new document, also for fields that results leave out. */
const kept = (call: Call): JsonObject | undefined => {
  const kind = modelOf(call)?.kind
  // What tells the variants of a model apart, it writes itself.
  const sent = [...(kind?.columns ?? [])].filter(([, { schema }]) => !Object.hasOwn(schema, 'const'))
  return sent.length > 0 ? withFields({ type: 'object' }, sent) : undefined
}

const keeps = keeping(ask, kept)
const telling =
  (name: string, answer: Native): Native =>
  (call) => {
    keeps[name]!(call)
    return answer(call)
  }
const finders =
  'find findOne findById findOneAndUpdate findByIdAndUpdate findOneAndDelete findByIdAndDelete findOneAndReplace findOneAndRemove findByIdAndRemove'

const alike: Record<string, string> = {
  findOneAndReplace: 'findOneAndUpdate',
  findOneAndRemove: 'findOneAndDelete',
  findByIdAndRemove: 'findByIdAndDelete',
}

export const mongoose: Knowledge = {
  calls: {
    ...each(
      'mongoose.Schema mongoose.default.Schema @nestjs/mongoose.SchemaFactory.createForClass',
      makeKind,
    ),
    ...each('mongoose.model mongoose.default.model mongoose.connection.model', makeModel),
    [model]: keeps.create!,
    ...methodsOf([model], {
      ...keeps,
      ...Object.fromEntries(
        finders.split(' ').map((name): [string, Native] => {
          const find = keeping((call) => ask(call, name), kept)[alike[name] ?? name]!
          return [name, find]
        }),
      ),
      create: (call) =>
        call.args[0]?.is === 'list' ? list([keeps.create!(call) ?? unknown], true) : keeps.create!(call),
      ...each('updateOne updateMany replaceOne', telling('updateOne', changedSome)),
      ...each(
        'deleteOne deleteMany remove',
        telling('find', result({ acknowledged: boolean, deletedCount: integer })),
      ),
      discriminator: makeVariant,
      exists: () => shaped(orNull({ type: 'object', properties: { _id: string }, required: ['_id'] })),
      distinct: (call) => {
        const said = modelOf(call)?.kind?.columns.get(plainTextOf(call.args[0]) ?? '')?.schema
        return list([said ? shaped(said.type === 'array' ? recordOf(said.items) : said) : unknown], true)
      },
    }),
    ...methodsOf([schema], {
      ...each('pre post index loadClass', ({ self }: Call) => self),
      // `schema.virtual('label').get(function () { … })`
      virtual: ({ self, args: [name, options] }) => {
        const [kind, said] = [kindIn(self), plainTextOf(name)]
        if (kind && said !== undefined) noteApart(kind, said, options)
        return outside(`${schema}.virtual`, { data: [kind, said] })
      },
      plugin: ({ tracer, self, args: [plugin = unknown, options = unknown], module }) => {
        const one = oneOf(plugin)
        noteWriting(tracer, kindIn(self), plugin)
        if (one.is === 'function') tracer.call(one, [self ?? unknown, options], module)
        return self
      },
      add: ({ self, args: [more] }) => {
        for (const [name, one] of membersOf(more)) kindIn(self)?.columns.set(name, columnOf(one))
        return self
      },
      set: ({ tracer, self, args }) => {
        if (plainTextOf(args[0]) === 'toJSON') noteWriting(tracer, kindIn(self), args[1])
        return self
      },
      method: ({ self, args: [name, does] }) => {
        const all = does ? [[plainTextOf(name) ?? '', does] as const] : [...membersOf(name)]
        for (const [key, one] of all) kindIn(self)?.methods.members.set(key, one)
        return self
      },
      static: ({ self, args: [name, does] }) => {
        const all = does ? [[plainTextOf(name) ?? '', does] as const] : [...membersOf(name)]
        for (const [key, one] of all) kindIn(self)?.statics.members.set(key, one)
        return self
      },
    }),
    ...each(`${schema}.virtual.get ${schema}.virtual.set`, (({ self, args: [does] }) => {
      const one = oneOf(self)
      const [kind, name] = (one.is === 'outside' ? one.data : []) as [Kind | undefined, string | undefined]
      if (kind && name && does && !kind.virtuals.has(name)) kind.virtuals.set(name, does)
      return self
    }) as Native),
    ...methodsOf(['list', 'shaped'], steps),
  },
  members: {
    [`${schema}.methods`]: (self) => kindIn(self)?.methods,
    [`${schema}.statics`]: (self) => kindIn(self)?.statics,
    [`${schema}.obj`]: (self) => self,
    [`${model}.*`]: (self, tracer, name) => {
      const own = modelBehind(tracer, self)?.kind?.statics.members.get(name)
      return own?.is === 'function' ? { ...own, self } : undefined
    },
    // `mongoose.models.User ?? mongoose.model('User', schema)`
    ...each('mongoose.models.* mongoose.default.models.*', (_: Value, __: Tracing, name: string) =>
      outside(model, { data: name }),
    ),
    'shaped.*': ofDocument,
  },
}
