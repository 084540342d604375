/*
 * Follows schema-building chains and keeps what they say as a JSON schema inside a `Shape`, along
 * with whether the value may be left out and whether a default fills it in. Steps that build take
 * the shape from `call.self` and return a new checker value of the same kind, so the next step
 * finds it again. Steps that check hand the schema on to the request's inputs, which is where the
 * contract learns of it. The table at the end registers the steps for the three kinds, with Joi
 * and Yup replacing some of them.
 */
import { type JsonObject, listOf, recordOf } from '../../base/record'
import { type Call, methodsOf, type Native } from '../program/natives'
import {
  checked,
  type Field,
  fieldsIn,
  objectShape,
  Shape,
  shapeValue,
  withFields,
  without,
} from '../program/shape'
import {
  constant,
  isTrue,
  itemsOf,
  membersOf,
  object,
  oneOf,
  plainTextOf,
  shaped,
  textOf,
  unknown,
  type Value,
  wholesIn,
} from '../program/values'
import { each, isAnything, string } from '../types/basics'
import { anyOf, orNull } from '../types/combined'
import { askedIn, sentFor, withSent } from '../types/given'
import { isEmpty } from '../types/left-open'
import { schemasOf } from '../types/schemas'
import { plainValue } from './written-schemas'

// What a program says of a schema step by step, whatever library it uses: `string().min(1).optional()`.

/** What a schema is called by its library: their words don't always mean the same. */
export const kinds = { usual: 'checker', joi: 'checker.joi', yup: 'checker.yup' }
export const checkerValue = (shape: Shape, kind = kinds.usual): Value => shapeValue(kind, shape)
/**
 * The kind is the path of the outside value. It has to survive a whole chain, because `required`
 * at the end of a Joi chain means something else than under the usual kind.
 */
const kindOf = (value: Value | undefined): string => {
  const one = oneOf(value)
  return one.is === 'outside' ? one.path : kinds.usual
}

const numberIn = (value: Value | undefined) => {
  const one = oneOf(value)
  return one.is === 'constant' && typeof one.value === 'number' ? one.value : undefined
}

/** What a call is made on, changed. */
const changed =
  (change: (shape: Shape, call: Call) => Shape): Native =>
  (call) => {
    // Without a shape there is nothing to change, and the answer is unknown instead of an empty
    // schema that would seem to allow everything.
    const shape = Shape.in(call.self)
    return shape ? checkerValue(change(shape, call), kindOf(call.self)) : unknown
  }

const withMore = (schema: JsonObject) => changed((shape) => shape.with(schema))

/** A limit is of the length of texts and lists, and of the size of numbers. */
const limit = (isLeast: boolean, exclusive = false) =>
  changed((shape, { args }) => {
    const value = numberIn(args[0])
    // A limit that can't be read as a number is left out, and the rest of the schema stays.
    if (value === undefined) return shape
    const { type } = shape.schema
    const end = isLeast ? 'min' : 'max'
    if (type === 'string') return shape.with({ [`${end}Length`]: value })
    if (type === 'array') return shape.with({ [`${end}Items`]: value })
    if (type === 'object') return shape.with({ [`${end}Properties`]: value })
    // Whatever isn't a text, list or object is limited by size: `min(3)` gives `minimum: 3` and
    // `gt(3)` gives `exclusiveMinimum: 3`. On a text both would give `minLength: 3`, since
    // `exclusive` counts just here.
    return shape.with({ [exclusive ? `exclusive${isLeast ? 'Minimum' : 'Maximum'}` : `${end}imum`]: value })
  })

/** One of these values. */
export function choice(values: readonly unknown[]): JsonObject {
  // One value that couldn't be read makes the whole list unreliable: an `enum` without it would
  // refuse something the program takes.
  if (values.length === 0 || values.includes(undefined)) return string
  // The set holds the distinct types, so a second one means they are mixed: `['a', 'b']` gets
  // `type: 'string'` beside its `enum`, while `['a', 1]` gets the `enum` alone.
  const [type, another] = new Set(values.map((one) => typeof one))
  return { ...(!another && { type }), enum: values }
}

// ---- Objects

type Fields = readonly [string, Field][]

/** Joi takes what stands in an object as a schema of its own: `{ size: { width: Joi.number() } }`, `[Joi.string(), Joi.number()]` */
export function shapeOf(value: Value | undefined): Shape {
  const shape = Shape.in(value)
  if (shape) return shape
  const one = oneOf(value)
  // A shape made from a bare literal is optional, by the `true`, while a real schema above keeps
  // its own flags. The fields of an object literal become checker values in turn, so nesting may
  // go to any depth.
  if (one.is === 'object') return new Shape(objectOf(one), true)
  if (one.is === 'list') return new Shape(anyOf(one.items.map((item) => shapeOf(item).schema)), true)
  return new Shape(one.is === 'text' || one.is === 'constant' ? choice([plainValue(one)]) : {}, true)
}

/** The schema of an object whose members are described there. */
export const objectOf = (value: Value | undefined): JsonObject =>
  objectShape(new Map([...membersOf(value)].map(([name, one]) => [name, checkerValue(shapeOf(one))])))

/** An object with the fields of all; a field that there can't be is taken out. */
export function extended(shape: Shape, args: readonly Value[]): Shape {
  const others = args.map((one) => Shape.in(one)?.schema ?? objectOf(one))
  // One that is a choice has no fields of its own to add.
  const isPlain = [shape.schema, ...others].every(({ anyOf, allOf }) => !anyOf && !allOf)
  // Fields can't be merged into a choice, so the schemas stand side by side and all of them have
  // to hold.
  if (!isPlain) return shape.as({ allOf: [shape.schema, ...others] })
  // The mark of such a field is a `not` in its schema, looked up in the members of the arguments
  // themselves.
  const isGone = (name: string) =>
    args.some((one) => Shape.in(membersOf(one).get(name))?.schema.not !== undefined)
  // Later entries win in the map: `{ id: string }` extended with `{ id: number }` leaves one `id`,
  // a number, in its first place.
  const fields = new Map([shape.schema, ...others].flatMap(fieldsIn))
  return shape.as(
    withFields(
      shape.schema,
      [...fields].filter(([name]) => !isGone(name)),
    ),
  )
}

/** `{ id: true }`, `['id']`, `'id', 'name'` */
const namesIn = (args: readonly Value[]): ReadonlySet<string> =>
  new Set(
    args.flatMap((one) => [
      ...[...membersOf(one)].flatMap(([name, is]) => (isTrue(is) ? [name] : [])),
      ...(oneOf(one).is === 'text' ? [one] : itemsOf(one)).flatMap((name) => textOf(name) ?? []),
    ]),
  )

const withFieldsOf = (shape: Shape, change: (fields: Fields) => Fields): Shape =>
  shape.as(withFields(shape.schema, change(fieldsIn(shape.schema))))

const kept = (isPicked: boolean) =>
  changed((shape, { args }) => {
    const names = namesIn(args)
    // With fields `id` and `name` and the argument `{ id: true }`, picking keeps `id` and omitting
    // keeps `name`.
    return withFieldsOf(shape, (fields) => fields.filter(([name]) => names.has(name) === isPicked))
  })

/** `.partial()`, `.partial({ name: true })`, `.required()` */
const neededOrNot = (isNeeded: boolean) =>
  changed((shape, { args }) => {
    // No names at all means every field, as in `.partial()`. A field that is changed also loses
    // `isGiven`, whichever way it goes.
    const names = namesIn(args)
    return withFieldsOf(shape, (fields) =>
      fields.map(([name, field]) => [
        name,
        names.size === 0 || names.has(name) ? { ...field, isNeeded, isGiven: false } : field,
      ]),
    )
  })

function partialThroughout(schema: JsonObject): JsonObject {
  const fields = fieldsIn(schema)
  // A schema without fields ends the recursion and is returned untouched.
  if (fields.length === 0) return schema
  return withFields(
    schema,
    fields.map(([name, field]) => [
      name,
      { schema: partialThroughout(field.schema), isNeeded: false, isGiven: false },
    ]),
  )
}

/** `schema.fork(['name'], (one) => one.optional())` */
const forked = changed((shape, { self, args: [names, change = unknown], tracer, module }) => {
  const said = namesIn(names ? [names] : [])
  return withFieldsOf(shape, (fields) =>
    fields.map(([name, field]) => {
      if (!said.has(name)) return [name, field]
      // The field is dressed as a checker value of the same kind, so the callback can call steps
      // on it. Its flag is turned round on the way in and back again: a needed field goes in as
      // not optional, `one.optional()` makes it optional, and it comes out with `isNeeded: false`.
      // If the callback's result has no shape, the field stays as it was.
      const own = checkerValue(new Shape(field.schema, !field.isNeeded, field.isGiven), kindOf(self))
      const made = Shape.in(tracer.call(change, [own], module))
      return made
        ? [name, { schema: made.schema, isNeeded: !made.isOptional, isGiven: made.isGiven }]
        : [name, field]
    }),
  )
})

// ---- Checking

const check: Native = (call) => {
  const shape = Shape.in(call.self)
  // The order matters: the first two answer undefined when the argument isn't of their form, and
  // the plain check of a single value comes last.
  if (shape)
    return checkedParts(call, shape) ?? checkedTogether(call, shape) ?? checked(call.args[0], shape.schema)
  // What it has to be, only a schema out of sight says.
  for (const whole of wholesIn(call.args[0])) whole.isPassedOn = true
  return unknown
}

/** `schema.validate({ ...request.query, ...request.params })`: what the address has no place for stands in the other one. */
function checkedTogether({ tracer, args }: Call, { schema }: Shape): Value | undefined {
  const whole = oneOf(args[0])
  const { path, variables } = tracer.contract
  const like = (whole.is === 'object' && whole.like) || []
  const sent = like.flatMap((one) => (one.is === 'input' ? [one.input] : []))
  // Fields can be divided between the address and one other input. With two others, or with none,
  // nobody can tell which field came from where, so the inputs are marked as passed on and the
  // schema just describes the result.
  const [other, another] = sent.filter((one) => one !== path)
  if (sent.length < 2 || whole.is !== 'object') return undefined
  if (!other || another) {
    for (const one of sent) one.isPassedOn = true
    return shaped(schema)
  }
  const names = fieldsIn(schema).map(([name]) => name)
  // Leaves out the names that `isTaken` picks, and also the members written out in the object,
  // since those don't come from the spread inputs. With the fields `id` and `page` and the address
  // variable `id`, the path is checked for `id` and the other input for `page`.
  const besides = (isTaken: (name: string) => boolean) =>
    without(
      schema,
      new Map([...names.filter(isTaken), ...whole.members.keys()].map((name) => [name, unknown])),
    )
  checked(
    { is: 'input', input: path },
    besides((name) => !variables.includes(name)),
  )
  checked(
    { is: 'input', input: other },
    besides((name) => variables.includes(name)),
  )
  return shaped(schema)
}

/**
 * A list of types, a choice or an empty schema might accept a missing value, so none of them
 * proves that something must be sent.
 */
const mayBeNone = (schema: JsonObject): boolean =>
  Array.isArray(schema.type) || schema.anyOf !== undefined || isEmpty(schema)

/** `z.enum(kinds).parse(request.query.kind)`, `z.object({ kind }).parse({ kind: query.get('kind') })` fail without one. */
export const demand: Native = (call) => {
  const shape = Shape.in(call.self)
  const sent = oneOf(call.args[0])
  // A part becomes required just where the tracer is certain. `??=` leaves alone what was settled
  // before, even a `false`.
  if (shape && call.tracer.isCertain) {
    // What counts is the schema of what is sent, not of what a transform makes of it.
    const taken = sentFor(shape.schema)
    if (sent.is === 'input' && sent.input.isPart && !shape.isOptional && !mayBeNone(taken))
      sent.input.required ??= true
    const asked = askedIn(taken)
    for (const [name, part] of sent.is === 'object' ? sent.members : []) {
      // The same for parts put together in an object: with `kind` among the asked fields, the
      // input given as `kind` becomes required, unless its own schema may accept none.
      const said = recordOf(recordOf(taken.properties)[name])
      if (part.is === 'input' && part.input.isPart && asked.includes(name) && !mayBeNone(said))
        part.input.required ??= true
    }
  }
  return check(call)
}

const isPart = /^(?:body|query|params|headers|cookies)$/

/** `schema.parse(request)`: the schema says what each part of a request holds. */
function checkedParts({ tracer, args: [request], module }: Call, { schema }: Shape): Value | undefined {
  // A whole request is an outside value. An object the program built goes on to the other ways of
  // checking.
  if (!request || oneOf(request).is !== 'outside') return undefined
  const said = Object.entries(recordOf(schema.properties)).filter(([name]) => isPart.test(name))
  const parts = said.map(([name, one]): [string, Value, JsonObject] => [
    name,
    tracer.member(request, name, module),
    recordOf(one),
  ])
  // At least one part has to be an input. Otherwise this is no request, and `check` must go on to
  // its next way.
  if (!parts.some(([, part]) => oneOf(part).is === 'input')) return undefined
  // A part whose schema takes anything is handed back as it came, since a check would say nothing
  // about it.
  return object(parts.map(([name, part, one]) => [name, isAnything(one) ? part : checked(part, one)]))
}

/**
 * A new shape from the schema alone drops both flags, so the value is neither optional nor filled
 * in by a default.
 */
const isThere = changed((shape) => new Shape(shape.schema))

/** `kinds.exclude(['none'])` */
const amongChoices = (isPicked: boolean) =>
  changed((shape, { args }) => {
    const names = namesIn(args)
    // Choices are compared as texts, so a number matches its written form. `exclude(['none'])` on
    // `['none', 'all']` leaves `['all']`.
    return shape.with({
      enum: listOf(shape.schema.enum).filter((one) => names.has(String(one)) === isPicked),
    })
  })

/** The checked data comes in an object, beside what was wrong with it. */
export const checkSafely: Native = (call) => {
  const value = check(call) ?? unknown
  // The same value stands under three names, because libraries differ in what they call it.
  // `success` is constantly true, so the program is followed as if the check had passed.
  return object([
    ...['data', 'value', 'output'].map((name) => [name, value] as const),
    ['success', constant(true)],
    ['error', unknown],
    ['issues', unknown],
  ])
}

/** `z.string().transform(Number)`: a request brings a text, and the program gets a number. */
const transformed = changed((shape, { args: [change], tracer, module }) => {
  if (!change) return shape
  const schemas = schemasOf(tracer)
  // The callback is called with a value of the schema so far, and the schema of its result is read
  // from what it returns.
  const made = schemas.ofValue(tracer.call(change, [shaped(shape.schema)], module))
  const isSame = JSON.stringify(made) === JSON.stringify(shape.schema)
  // The new schema keeps the sent one with it: after `transform(Number)` the program has a number,
  // while a text is still what the request must bring. `sentFor` carries the first sent schema
  // through several transforms in a row.
  return isSame ? shape : shape.as(withSent(made, sentFor(shape.schema)))
})

export const steps: Record<string, Native> = {
  ...each(
    'optional exactOptional',
    changed((shape) => new Shape(shape.schema, true)),
  ),
  ...each(
    'nullish notRequired',
    changed((shape) => new Shape(orNull(shape.schema), true)),
  ),
  required: neededOrNot(true),
  ...each('exist unwrap defined nonoptional', isThere),
  nullable: changed((shape) => shape.as(orNull(shape.schema))),
  // `Joi.string().allow('', null)`
  allow: changed((shape, { args }) =>
    args.some((one) => plainValue(one) === null) ? shape.as(orNull(shape.schema)) : shape,
  ),
  ...each(
    'default prefault catch failover',
    changed(({ schema }, { args }) => {
      const said = plainValue(args[0])
      const isPlain = /^(?:string|number|boolean)$/.test(typeof said)
      // Both flags are set: the sender may leave the value out, and the program has one anyway.
      // `default(10)` is also written into the schema, while a default that isn't a plain value
      // only sets the flags.
      return new Shape(isPlain ? { ...schema, default: said } : schema, true, true)
    }),
  ),
  ...each('min gte nonnegative minLength minValue', limit(true)),
  ...each('max lte maxLength maxValue', limit(false)),
  ...each('gt greater moreThan', limit(true, true)),
  ...each('lt less lessThan', limit(false, true)),
  positive: withMore({ exclusiveMinimum: 0 }),
  nonempty: changed((shape) =>
    shape.with(shape.schema.type === 'string' ? { minLength: 1 } : { minItems: 1 }),
  ),
  length: changed((shape, { args }) => {
    const value = numberIn(args[0])
    return value === undefined ? shape : shape.with({ minLength: value, maxLength: value })
  }),
  ...each('int integer', withMore({ type: 'integer' })),
  email: withMore({ format: 'email' }),
  ...each('uuid guid uuidv4', withMore({ format: 'uuid' })),
  ...each('url uri', withMore({ format: 'uri' })),
  ...each('datetime isoDate iso', withMore({ format: 'date-time' })),
  date: withMore({ format: 'date' }),
  ...each(
    'valid oneOf equal only',
    changed((shape, { args }) => {
      const values = args.flatMap((one) => (one.is === 'list' ? one.items : [one])).map(plainValue)
      // One unreadable value drops the whole list, because a partial `enum` would refuse values
      // the program accepts.
      return values.includes(undefined) ? shape : shape.with({ enum: values })
    }),
  ),
  exclude: amongChoices(false),
  extract: amongChoices(true),
  ...each(
    'describe description openapi meta label',
    changed((shape, { args }) => {
      const said = plainTextOf(args[0]) ?? plainTextOf(membersOf(args[0]).get('description'))
      return said ? shape.with({ description: said }) : shape
    }),
  ),
  keyof: changed((shape) => new Shape(choice(Object.keys(recordOf(shape.schema.properties))))),
  array: changed((shape) => new Shape({ type: 'array', items: shape.schema })),
  ...each(
    'items of',
    changed((shape, { args }) => shape.with({ items: anyOf(args.map((one) => shapeOf(one).schema)) })),
  ),
  ...each(
    'or try',
    changed((shape, { args }) => {
      // `Joi.object({ … }).or('mail', 'phone')` asks for one of its fields.
      if (oneOf(args[0]).is === 'text') return shape
      const others = args.flatMap((one) => (one.is === 'list' ? one.items : [one])).map(shapeOf)
      // An empty schema at the start, as `Joi.alternatives()` has, is no choice of its own and
      // would otherwise open up the whole.
      const all = [...(isEmpty(shape.schema) ? [] : [shape]), ...others]
      // Bare literals become optional shapes in `shapeOf`, so the optional flags of the others
      // count only when the first argument is a real schema.
      const isOptional = shape.isOptional || others.some((one) => Shape.in(args[0]) && one.isOptional)
      // `Joi.alternatives().try(Joi.boolean(), listOfCodes)` may take whatever else.
      const isOpen = all.some(({ schema }) => isEmpty(schema) && !isAnything(schema))
      return new Shape(isOpen ? {} : anyOf(all.map(({ schema }) => schema)), isOptional)
    }),
  ),
  ...each(
    'extend merge keys append concat shape and safeExtend assign',
    changed((shape, { args }) => extended(shape, args)),
  ),
  pick: kept(true),
  omit: kept(false),
  partial: neededOrNot(false),
  deepPartial: changed((shape) => shape.as(partialThroughout(shape.schema))),
  fork: forked,
  // `Joi.object().pattern(Joi.string(), Joi.number())`, `z.object({ id }).catchall(z.number())`
  catchall: changed((shape, { args }) => shape.with({ additionalProperties: shapeOf(args[0]).schema })),
  ...each(
    'pattern regex matches',
    changed((shape, { args }) =>
      shape.schema.type === 'object' && args[1]
        ? shape.with({ additionalProperties: shapeOf(args[1]).schema })
        : shape,
    ),
  ),
  // `Joi.object({ … }).options({ presence: 'required' })`
  ...each(
    'options prefs preferences',
    changed((shape, { args }) =>
      membersOf(args[0]).has('presence') ? shape.with({ 'x-discovery-incomplete': ['required'] }) : shape,
    ),
  ),
  transform: transformed,
  pipe: changed((shape, { args }) => {
    const after = Shape.in(args[0])
    // The program gets what the second schema yields, while the request still has to send what the
    // first one takes.
    return after ? shape.as(withSent(after.schema, sentFor(shape.schema))) : shape
  }),
  ...each(
    'startsWith endsWith includes strict passthrough loose unknown strip refine superRefine brand readonly trim lowercase uppercase toLowerCase toUpperCase messages message when custom strictObject noUnknown typeError test check innerType sourceType',
    changed((shape) => shape),
  ),
  ...each('parse parseAsync create', demand),
  ...each('validateSync validateAsync cast attempt decode', check),
  ...each('safeParse safeParseAsync validate', checkSafely),
}

/**
 * The spreads go from general to particular, as a later entry replaces an earlier one of the same
 * name. `required` concerns the fields of an object in the usual kind, but the value itself in Joi
 * and Yup. The `*` entry returns the value it is called on, so a chain keeps its schema through a
 * step that has no entry.
 */
export const checkerSteps: Record<string, Native> = {
  ...methodsOf(Object.values(kinds), { ...steps, '*': ({ self }) => self }),
  ...methodsOf([kinds.joi, kinds.yup], { required: isThere }),
  // It gives the data itself, or throws.
  ...methodsOf([kinds.yup], { validate: check }),
}
