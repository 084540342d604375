/*
 * Works out, as JSON schemas, what documents a Mongoose query gives. `ask` turns a query call into
 * a question, `rowOf` turns the question into a schema, and `answer` hangs the question onto that
 * schema. Steps that follow, such as `.select()` or `.populate()`, read the question back, change
 * a copy of it and have the whole row made again. Models are found by name in the map that
 * `models` gives for a tracer, so a model has to be registered there before a question can use its
 * fields.
 */
import { type JsonObject, listOf, recordOf } from '../../base/record'
import type { Call, Native, Property, Tracing } from '../program/natives'
import { once } from '../program/once'
import { type Field, fieldsIn, withFields } from '../program/shape'
import {
  isNothing,
  isTrue,
  type Located,
  list,
  membersOf,
  oneOf,
  plainTextOf,
  shaped,
  type Typed,
  unknown,
  type Value,
} from '../program/values'
import { each, format, integer, isAnything, string } from '../types/basics'
import { anyOf, orNull } from '../types/combined'
import { isEmpty } from '../types/left-open'
import { schemasOf } from '../types/schemas'
import { documentOf, given, type Kind, noteWriting } from './mongoose-schemas'
import { holdsPart } from './script-stores'

// What queries of models give: all of a document, or the fields that they name.

export const model = 'mongoose.Model'

/**
 * With both a `kind` and a `typed`, the schema leads and the type fills in where the schema is
 * vague. The name is empty where just a type is known, and `rowOf` then gives the row no name
 * either.
 */
interface Model {
  name: string
  kind?: Kind | undefined
  /** `Model<User>`, where only a type says what it holds. */
  typed?: Typed | undefined
}

/** By their names: `mongoose.model('User')` gives the one that another file has made. */
export const models = once((): Map<string, Model> => new Map())

/**
 * Follows a value until it reaches a model. A text is looked up as a name, and a function, as in
 * `ref: () => User`, is called without arguments so that its result can be followed in turn.
 */
export function modelBehind(tracer: Tracing, value: Value | undefined): Model | undefined {
  const one = oneOf(value)
  if (one.is === 'text') return models(tracer).get(one.text)
  if (one.is === 'function') return modelBehind(tracer, tracer.call(one, [], one.scope.module))
  if (one.is !== 'outside') return undefined
  const known = typeof one.data === 'string' ? models(tracer).get(one.data) : undefined
  const [typed] = one.types ?? []
  // A registered model wins over a type argument, since it may bring the schema with its hidden
  // fields and virtuals.
  return known ?? (typed && { name: '', typed })
}

/** The model that is asked, or that makes a document: `new User({ … })`. */
export const modelOf = ({ tracer, self, data, types: [typed] }: Call): Model | undefined =>
  modelBehind(tracer, self) ??
  (typeof data === 'string' ? models(tracer).get(data) : typed && { name: '', typed })

interface Question {
  of: Model
  /** The fields that it names, and those that it leaves out. */
  names: ReadonlyMap<string, boolean>
  /** Those whose documents come with it, each asked for in its turn. */
  related: ReadonlyMap<string, Question['names']>
  /** Plain data, which no schema writes. */
  isLean: boolean
  /**
   * Set where a field list or a path could not be read, or where a variant has no known model.
   * `rowOf` then marks the row as incomplete.
   */
  isOpen: boolean
}

/**
 * A symbol as key stays out of `JSON.stringify` and `Object.keys`, yet object spread copies it, so
 * the question travels with the schema unseen. Where the schema became a choice, `questionIn`
 * searches the branches and takes the first question it finds.
 */
const asked = Symbol('question')
const questionIn = (found: JsonObject): Question | undefined =>
  (found as { [asked]?: Question })[asked] ??
  listOf(found.anyOf)
    .map((one) => questionIn(recordOf(one)))
    .find(Boolean)

/** `'name -_id'`, `{ name: 1, _id: 0 }`, `['name']` */
function namesIn(value: Value | undefined): [string, boolean][] | undefined {
  // An empty list means that no field was named, and undefined that the names could not be read;
  // `ask` and the steps turn the latter into `isOpen`. `'name -_id'` becomes `name` with true and
  // `_id` with false.
  const one = oneOf(value)
  if (!value || isNothing(value)) return []
  // A value that is no constant counts as chosen, since only a constant such as `0` or `false`
  // surely leaves the field out.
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
  // A query of a model with variants may give its own documents or those of a variant, so the row
  // is a choice among them. The copy in `plain` has no variants, which ends the recursion.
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
  // Without known properties there is nothing to choose from or to fill in, so names and populated
  // paths have no effect.
  if (!all.properties) return all
  const hidden = [...(kind?.columns ?? [])].filter(([name, one]) => one.isHidden && names.has(`+${name}`))
  // Naming a field to include drops the others, while leaving one out keeps the rest. With `_id`,
  // `name` and `age`, `'name'` keeps `_id` and `name`, `'-age'` keeps the same two, and `'name
  // -_id'` keeps `name` alone. `'+secret'` adds a hidden column and does not count as a choice.
  const isChosen = [...names].some(([name, is]) => is && name !== '_id' && !name.startsWith('+'))
  const isKept = (name: string) => names.get(name) ?? (!isChosen || name === '_id')
  const fields = new Map<string, Field>(
    [...fieldsIn(all), ...hidden].filter(([name]) => isKept(name) || names.has(`+${name}`)),
  )
  let isRead = true
  for (const [name, inner] of depth > 3 ? [] : related) {
    const field = fields.get(name)
    const apart = kind?.apart.get(name)
    // The schema may refer to a model by name, so the lookup waits until a query is asked and does
    // not happen when the schema is made.
    const to = modelBehind(tracer, kind?.columns.get(name)?.to ?? apart?.to)
    // `.populate('items.product')`
    isRead &&= !kind || apart !== undefined || kind.columns.has(name)
    // The inner question starts with no related paths, so two models that refer to each other end
    // after one step.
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
  // Comes after populating, so that what the schema takes out is also taken out of populated
  // fields. Lean results are plain objects, to which `toJSON` does not apply.
  if (kind && !isLean) writeAnew(tracer, kind, all, fields)
  const row = withFields({ type: 'object' }, [...fields])
  // A name such as `address.city` matches no field of the top level, so the row is marked as
  // incomplete.
  const isPart = isOpen || !isRead || [...names.keys()].some((name) => name.includes('.'))
  if (isPart) return { ...row, 'x-discovery-incomplete': ['properties'] }
  // One name has to stand for one shape. A row that was narrowed, populated or made lean therefore
  // stays inline.
  const isPlain = names.size === 0 && related.size === 0 && !isLean && of.name !== ''
  return isPlain ? schemas.named(of.name, row) : row
}

/** Where a schema says no more than that there is something, the type that the program has for it may say more. */
function toldBetter(schema: JsonObject, typed: JsonObject | undefined): JsonObject {
  const types = recordOf(typed?.properties)
  // An array is as vague as its items: a bare `Array` column gives way to the type `string[]`,
  // while `[String]` stays as it is.
  const isVague = (one: JsonObject): boolean =>
    isAnything(one) ||
    (one.type === 'array' && isVague(recordOf(one.items))) ||
    one.additionalProperties === true
  return withFields(
    schema,
    fieldsIn(schema).map(([name, field]) => {
      const told = recordOf(types[name])
      // For a column `status: String`, a type that lists the possible values says more, so its
      // enum is taken.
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
  // The key goes first and the version last. A type's own `_id`, `createdAt` and `updatedAt` are
  // kept, but its `__v` is replaced by an integer.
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
  // This has to come before the removals. A transform with `ret.id = ret._id; delete ret._id` sets
  // `isRenamed` and puts `_id` into `without`; if `_id` went first, `id` would not be added.
  if (fields.has('_id') && (kind.showsVirtuals || kind.isRenamed)) fields.set('id', given(string))
  for (const name of kind.without) fields.delete(name)
}

/**
 * The function gets the whole document as `this`, so a virtual that joins two names still works
 * when a query chose neither.
 */
const computed = (tracer: Tracing, { module }: Kind, does: Located<'function'>, whole: JsonObject): Value =>
  tracer.call({ ...does, self: shaped(whole) }, [], module)

const answer = (tracer: Tracing, question: Question, mayBeNone = false): Value => {
  const row = { ...rowOf(tracer, question), [asked]: question } as JsonObject
  // A document may have got more than its schema says.
  return { is: 'shaped', schema: mayBeNone ? orNull(row) : row, isTyped: true }
}

const isOfOne = /^(?:find(?:One|ById)(?:And\w+)?|exists)$/

/** `User.find(filter, 'name')`, `User.findById(id, null, { lean: true })` */
export function ask(call: Call, name = ''): Value {
  const { tracer, args } = call
  const of = modelOf(call)
  if (!of || (of.kind?.columns.size === 0 && !of.typed)) return unknown
  const isChange = /And/.test(name)
  // Options come second in `findOneAndDelete(filter, options)`, but third in
  // `findOneAndUpdate(filter, update, options)` and `find(filter, fields, options)`.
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
  // Null is possible just for a query of one document, without `upsert`, in which some argument
  // passes `holdsPart`.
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
      // The question does not hold whether null was possible, so that is read back from the
      // schema. `orFail` and `toObject` set `isThere`, which drops the null.
      const mayBeNone =
        !isThere && (listOf(one.schema.type).includes('null') || one.schema.anyOf !== undefined)
      return answer(call.tracer, { ...question, ...change(question, call) }, mayBeNone)
    }
    const self = oneOf(call.self)
    return self.is === 'list' ? list(self.items.map(again), self.open) : again(self)
  }

const selected = then(({ names, isOpen }, { args: [said] }) => {
  // Later names join earlier ones and win over them: `.select('name').select('age')` keeps both,
  // and a following `.select('-name')` turns `name` off.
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
    // A nested `populate` is not followed. Its outer path is still filled in, but the row counts
    // as incomplete.
    isRead &&= path !== undefined && names !== undefined && !said.has('populate')
    for (const name of path?.split(/\s+/) ?? []) all.set(name, new Map(names))
  }
  return { related: all, isOpen: isOpen || !isRead }
})

export const steps: Record<string, Native> = {
  ...each('select projection', selected),
  populate: populated,
  lean: then(() => ({ isLean: true })),
  toObject: then(() => ({ isLean: true }), true),
  orFail: then(() => ({}), true),
}

/** `user.id`, `user._doc`, and what the schema's own functions give. */
export const ofDocument: Property = (self, tracer, name) => {
  const one = oneOf(self)
  // A shaped value without a question is not a document of a query and gets no answer here.
  // Ordinary fields give undefined too; what is answered is `id`, `_doc`, and the schema's
  // functions and virtuals.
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
