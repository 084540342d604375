import { isRecord, type JsonObject, listOf, recordOf } from '../../base/record'
import { type Call, type Knowledge, methodsOf, type Native } from '../program/natives'
import { checked, objectShape, Shape, shapeValue } from '../program/shape'
import {
  constant,
  list,
  membersOf,
  object,
  oneOf,
  plainTextOf,
  text,
  textOf,
  unknown,
  type Value,
} from '../program/values'
import { anything, each, isAnything } from '../types/basics'
import { isEmpty } from '../types/left-open'
import { anyOf, orNull } from '../types/schemas'

// Libraries with which scripts describe and check data. They differ in names and in whether a member must be there.

interface Checker {
  /** What the library is imported as. */
  names: readonly string[]
  /** Members may be missing unless the code says otherwise. */
  isOptional: boolean
}

const path = 'checker'
export const checkerValue = (shape: Shape): Value => shapeValue(path, shape)
const numberIn = (value: Value | undefined) => {
  const one = oneOf(value)
  return one.is === 'constant' && typeof one.value === 'number' ? one.value : undefined
}

/** What a call is made on, changed. */
const changed =
  (change: (shape: Shape, call: Call) => Shape): Native =>
  (call) => {
    const shape = Shape.in(call.self)
    return shape ? checkerValue(change(shape, call)) : unknown
  }

const firstAsSelf = (call: Call): Call => ({ ...call, self: call.args[0], args: call.args.slice(1) })

const withMore = (schema: JsonObject) => changed((shape) => shape.with(schema))

/** A limit is of the length of texts and lists, and of the size of numbers. */
const limit = (isLeast: boolean, exclusive = false) =>
  changed((shape, { args }) => {
    const value = numberIn(args[0])
    if (value === undefined) return shape
    const { type } = shape.schema
    const end = isLeast ? 'min' : 'max'
    if (type === 'string') return shape.with({ [`${end}Length`]: value })
    if (type === 'array') return shape.with({ [`${end}Items`]: value })
    if (type === 'object') return shape.with({ [`${end}Properties`]: value })
    return shape.with({ [exclusive ? `exclusive${isLeast ? 'Minimum' : 'Maximum'}` : `${end}imum`]: value })
  })

const withOptional = (isOptional: boolean) => changed((shape) => new Shape(shape.schema, isOptional))

function extended(shape: Shape, args: readonly Value[]): Shape {
  const others = args.map((one) => Shape.in(one)?.schema ?? objectShape(membersOf(one)))
  // One that is a choice has no fields of its own to add.
  const isPlain = [shape.schema, ...others].every(({ anyOf, allOf }) => !anyOf && !allOf)
  if (!isPlain) return new Shape({ allOf: [shape.schema, ...others] }, shape.isOptional)
  const properties = Object.assign({}, ...[shape.schema, ...others].map((one) => recordOf(one.properties)))
  const isGone = (name: unknown) =>
    args.some((one) => Shape.in(membersOf(one).get(String(name)))?.schema.not !== undefined)
  for (const name of Object.keys(properties)) if (isGone(name)) delete properties[name]
  const required = [...new Set([shape.schema, ...others].flatMap((one) => listOf(one.required)))].filter(
    (name) =>
      !isGone(name) &&
      !others.some(
        (one) =>
          Object.hasOwn(recordOf(one.properties), String(name)) && !listOf(one.required).includes(name),
      ),
  )
  const { required: _, ...rest } = shape.schema
  return new Shape({ ...rest, properties, ...(required.length > 0 && { required }) }, shape.isOptional)
}

const kept = (isPicked: boolean) =>
  changed((shape, { args }) => {
    const names = new Set([
      ...membersOf(args[0]).keys(),
      ...(oneOf(args[0]).is === 'list'
        ? args.flatMap((one) => (one.is === 'list' ? one.items : [])).map((one) => textOf(one) ?? '')
        : []),
    ])
    const isKept = (name: unknown) => names.has(String(name)) === isPicked
    const required = listOf(shape.schema.required).filter(isKept)
    const { required: _, ...rest } = shape.schema
    const properties = Object.fromEntries(
      Object.entries(recordOf(shape.schema.properties)).filter(([name]) => isKept(name)),
    )
    return new Shape({ ...rest, properties, ...(required.length > 0 && { required }) }, shape.isOptional)
  })

const check: Native = (call) => {
  const shape = Shape.in(call.self)
  return shape ? (checkedParts(call, shape) ?? checked(call.args[0], shape.schema)) : unknown
}

const mayBeNone = (schema: JsonObject): boolean =>
  Array.isArray(schema.type) || schema.anyOf !== undefined || isEmpty(schema)

/** `z.enum(kinds).parse(request.query.kind)`, `z.object({ kind }).parse({ kind: query.get('kind') })` fail without one. */
const demand: Native = (call) => {
  const shape = Shape.in(call.self)
  const sent = oneOf(call.args[0])
  if (shape && call.tracer.isCertain) {
    if (sent.is === 'input' && sent.input.isPart && !shape.isOptional && !mayBeNone(shape.schema))
      sent.input.required ??= true
    const { properties, required } = shape.schema
    for (const [name, part] of sent.is === 'object' ? sent.members : []) {
      const said = recordOf(recordOf(properties)[name])
      if (part.is === 'input' && part.input.isPart && listOf(required).includes(name) && !mayBeNone(said))
        part.input.required ??= true
    }
  }
  return check(call)
}

const isPart = /^(?:body|query|params|headers|cookies)$/

/** `schema.parse(request)`: the schema says what each part of a request holds. */
function checkedParts({ tracer, args: [request], module }: Call, { schema }: Shape): Value | undefined {
  if (!request || oneOf(request).is !== 'outside') return undefined
  const said = Object.entries(recordOf(schema.properties)).filter(([name]) => isPart.test(name))
  const parts = said.map(([name, one]): [string, Value, JsonObject] => [
    name,
    tracer.member(request, name, module),
    recordOf(one),
  ])
  if (!parts.some(([, part]) => oneOf(part).is === 'input')) return undefined
  return object(parts.map(([name, part, one]) => [name, isAnything(one) ? part : checked(part, one)]))
}

/** The checked data comes in an object, beside what was wrong with it. */
const checkSafely: Native = (call) => {
  const value = check(call) ?? unknown
  return object([
    ...['data', 'value', 'output'].map((name) => [name, value] as const),
    ['success', constant(true)],
    ['error', unknown],
    ['issues', unknown],
  ])
}

const methods: Record<string, Native> = {
  ...each('optional nullish exactOptional', withOptional(true)),
  nullish: changed((shape) => new Shape(orNull(shape.schema), true)),
  ...each('required unwrap', withOptional(false)),
  nullable: changed((shape) => new Shape(orNull(shape.schema), shape.isOptional)),
  ...each(
    'default prefault catch',
    changed((shape, { args }) => {
      const value = oneOf(args[0])
      const said = value.is === 'constant' ? value.value : plainTextOf(value)
      return new Shape(
        said === undefined || said === null ? shape.schema : { ...shape.schema, default: said },
        true,
      )
    }),
  ),
  ...each('min gte nonnegative minLength minValue', limit(true)),
  ...each('max lte maxLength maxValue', limit(false)),
  ...each('gt greater moreThan', limit(true, true)),
  ...each('lt less lessThan', limit(false, true)),
  positive: withMore({ exclusiveMinimum: 0 }),
  nonempty: withMore({ minItems: 1 }),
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
    'regex pattern matches',
    changed((shape) => shape),
  ),
  ...each(
    'valid oneOf',
    changed((shape, { args }) => {
      const values = args.flatMap((one) => (one.is === 'list' ? one.items : [one])).map(plainTextOf)
      return values.includes(undefined) ? shape : shape.with({ enum: values })
    }),
  ),
  ...each(
    'describe description openapi meta label',
    changed((shape, { args }) => {
      const said = plainTextOf(args[0]) ?? plainTextOf(membersOf(args[0]).get('description'))
      return said ? shape.with({ description: said }) : shape
    }),
  ),
  keyof: changed(
    (shape) => new Shape({ type: 'string', enum: Object.keys(recordOf(shape.schema.properties)) }),
  ),
  array: changed((shape) => new Shape({ type: 'array', items: shape.schema })),
  items: changed((shape, { args }) => shape.with({ items: Shape.in(args[0])?.schema ?? {} })),
  of: changed((shape, { args }) => shape.with({ items: Shape.in(args[0])?.schema ?? {} })),
  or: changed((shape, { args }) => new Shape(anyOf([shape.schema, Shape.in(args[0])?.schema ?? {}]))),
  ...each(
    'extend merge keys concat shape and safeExtend',
    changed((shape, { args }) => extended(shape, args)),
  ),
  pick: kept(true),
  omit: kept(false),
  ...each(
    'partial deepPartial',
    changed((shape) => {
      const { required: _, ...rest } = shape.schema
      return new Shape(rest, shape.isOptional)
    }),
  ),
  ...each(
    'startsWith endsWith includes strict passthrough prefs preferences unknown strip catchall refine superRefine transform pipe brand readonly trim lowercase uppercase toLowerCase toUpperCase unknown options messages message label when custom strictObject noUnknown typeError test',
    changed((shape) => shape),
  ),
  ...each('parse parseAsync', demand),
  ...each('validateSync validateAsync cast attempt', check),
  ...each('safeParse safeParseAsync validate', checkSafely),
}

/** `password: z.undefined()`: there is no such property. */
const nothing: JsonObject = { not: {} }

const basics: Record<string, JsonObject> = {
  ...each('string str String', { type: 'string' }),
  ...each('number float Number Numeric', { type: 'number' }),
  ...each('int integer int32 Integer', { type: 'integer' }),
  bigint: { type: 'integer' },
  ...each('boolean bool Boolean BooleanString', { type: 'boolean' }),
  ...each('date Date', { type: 'string', format: 'date-time' }),
  email: { type: 'string', format: 'email' },
  ...each('uuid uuidv4 guid', { type: 'string', format: 'uuid' }),
  ...each('cuid cuid2 nanoid ulid base64 jwt', { type: 'string' }),
  url: { type: 'string', format: 'uri' },
  'iso.datetime': { type: 'string', format: 'date-time' },
  'iso.date': { type: 'string', format: 'date' },
  ...each('null Null', { type: 'null' }),
  ...each('undefined never void Undefined Never Void', nothing),
  ...each('any unknown Any Unknown json', anything),
  Files: { type: 'array', items: { type: 'string', format: 'binary' } },
  ...each('File binary', { type: 'string', format: 'binary' }),
}

function makers({ isOptional }: Checker): Record<string, Native> {
  const make =
    (schema: (call: Call) => JsonObject): Native =>
    (call) => {
      const made = schema(call)
      // `Type.String({ format: 'email' })`
      const options = call.args.at(-1)
      const limits = options?.is === 'object' && made.type !== 'object' ? [...options.members] : []
      const said = limits.flatMap(([name, value]) => {
        const one = oneOf(value)
        const found = one.is === 'constant' ? one.value : plainTextOf(one)
        return found === undefined ||
          /^(?:message|error|errorMap|required_error|invalid_type_error|coerce)$/.test(name)
          ? []
          : [[name, found]]
      })
      return checkerValue(new Shape({ ...made, ...Object.fromEntries(said) }, isOptional))
    }
  const inner = (value: Value | undefined) =>
    Shape.in(value)?.schema ?? (oneOf(value).is === 'object' ? objectShape(membersOf(value)) : {})
  const choice = (values: readonly (string | undefined)[]): JsonObject =>
    values.includes(undefined) ? { type: 'string' } : { type: 'string', enum: values }
  return {
    ...Object.fromEntries(
      Object.entries(basics).flatMap(([name, schema]) => [
        [name, make(() => schema)],
        [`coerce.${name}`, make(() => schema)],
      ]),
    ),
    ...each(
      'object strictObject looseObject interface Object Struct Cookie Form',
      make(({ args }) => objectShape(membersOf(args[0]))),
    ),
    ...each(
      'array Array',
      make(({ args }) => ({ type: 'array', items: inner(args[0]) })),
    ),
    ...each(
      'record Record',
      make(({ args }) => ({ type: 'object', additionalProperties: inner(args.at(-1)) })),
    ),
    ...each(
      'enum nativeEnum picklist Enum UnionEnum',
      make(({ args, tracer }) => {
        const one = oneOf(args[0])
        // `z.enum(Role)`, which a schema of Prisma lists
        if (one.is === 'outside') return tracer.described(one.path) ?? {}
        if (one.is === 'type')
          return choice(one.code.fields.map(({ value }) => (value?.is === 'text' ? value.value : undefined)))
        return choice((one.is === 'list' ? one.items : [...membersOf(one).values()]).map(plainTextOf))
      }),
    ),
    ...each('literal Literal', ({ args }) => {
      // `Schema.Literal('open', 'closed')`
      if (args.length > 1 && args.every((one) => plainTextOf(one) !== undefined))
        return checkerValue(new Shape(choice(args.map(plainTextOf)), isOptional))
      const one = oneOf(args[0])
      return checkerValue(
        new Shape({ const: one.is === 'constant' ? one.value : (textOf(one) ?? null) }, isOptional),
      )
    }),
    ...each(
      'union discriminatedUnion alternatives Union xor',
      make(({ args }) =>
        anyOf(args.flatMap((one) => (one.is === 'list' ? one.items : Shape.in(one) ? [one] : [])).map(inner)),
      ),
    ),
    ...each('intersection Intersect Composite', ({ args }) => {
      const [first, ...rest] = args.flatMap((one) => (one.is === 'list' ? one.items : [one]))
      const shape = Shape.in(first)
      return shape ? checkerValue(extended(shape, rest)) : unknown
    }),
    ...each('optional Optional', ({ args }) => checkerValue(new Shape(inner(args[0]), true))),
    ...each('nullable Nullable Nullish NullOr', ({ args }) =>
      checkerValue(new Shape(orNull(inner(args[0])), isOptional)),
    ),
    // `v.parse(schema, value)`
    ...each('parse parseAsync', (call: Call) => demand(firstAsSelf(call))),
    ...each('safeParse safeParseAsync', (call: Call) => checkSafely(firstAsSelf(call))),
    // `Type.Omit(user, ['id'])`
    ...each('Omit', (call: Call) => kept(false)(firstAsSelf(call))),
    ...each('Pick', (call: Call) => kept(true)(firstAsSelf(call))),
    ...each('Partial', ({ args }) => {
      const { required: _, ...rest } = inner(args[0])
      return checkerValue(new Shape(rest))
    }),
    // `Type.KeyOf(Type.Const(kinds))`
    ...each(
      'KeyOf keyof',
      make(({ args }) => choice(Object.keys(recordOf(inner(args[0]).properties)))),
    ),
    ...each(
      'Const',
      make(({ args }) => {
        const parts = [...membersOf(args[0])].map(([name, one]) => [name, { const: plainValue(one) }])
        return parts.length > 0
          ? { type: 'object', properties: Object.fromEntries(parts) }
          : { const: plainValue(args[0]) }
      }),
    ),
    // `Type.Recursive((self) => Type.Object({ parts: Type.Array(self) }))`
    ...each('Recursive', ({ args: [make = unknown], tracer, module }) =>
      tracer.call(make, [checkerValue(new Shape(anything))], module),
    ),
    // `Joi.compile({ body, query })`
    ...each('compile', ({ args }: Call) => checkerValue(new Shape(inner(args[0])))),
    ...each('lazy preprocess', ({ args, tracer, module }) => {
      const last = args.at(-1)
      return last?.is === 'function' ? tracer.call(last, [], module) : last
    }),
    // `pipe(string(), minLength(1))` says what others say as `string().min(1)`.
    pipe: (call) =>
      call.args.reduce((whole, one) => {
        const name = one.is === 'outside' ? /\.(\w+)\(\)$/.exec(one.path)?.[1] : undefined
        const step = name && Object.hasOwn(methods, name) ? methods[name] : undefined
        if (step && one.is === 'outside')
          return step({ ...call, self: whole, args: [...(one.args ?? [])] }) ?? whole
        const said = Shape.in(one)?.schema
        return said && Shape.in(whole) ? (withMore(said)({ ...call, self: whole }) ?? whole) : whole
      }),
  }
}

const effectSchemas = ['effect.Schema', 'effect/Schema', '@effect/schema.Schema', '@effect/schema/Schema']
/** `Schema.Number` is no function, but a schema. */
const effectBasics: Record<string, JsonObject> = {
  ...each('String NonEmptyString Trim', { type: 'string' }),
  ...each('Number NumberFromString Finite Positive NonNegative', { type: 'number' }),
  Int: { type: 'integer' },
  ...each('Boolean BooleanFromString', { type: 'boolean' }),
  ...each('Date DateFromString DateTimeUtc', { type: 'string', format: 'date-time' }),
  UUID: { type: 'string', format: 'uuid' },
  URL: { type: 'string', format: 'uri' },
  Null: { type: 'null' },
}

const checkers: readonly Checker[] = [
  {
    names: [
      'zod',
      'zod.z',
      'zod.default',
      'zod/v4',
      'zod/v4.z',
      'zod/v3.z',
      '@hono/zod-openapi.z',
      'valibot',
      'superstruct',
    ],
    isOptional: false,
  },
  {
    names: [
      '@sinclair/typebox.Type',
      'typebox.Type',
      '@fastify/type-provider-typebox.Type',
      'typebox',
      'elysia.t',
    ],
    isOptional: false,
  },
  { names: effectSchemas, isOptional: false },
  // What a program is told when it starts.
  { names: ['envalid'], isOptional: false },
  { names: ['joi', 'joi.default', '@hapi/joi', 'celebrate.Joi', 'yup'], isOptional: true },
]

/** `class Order extends createZodDto(orderSchema) {}` */
const classOfSchema = 'checker.class'

export const checkerLibrary: Knowledge = {
  calls: {
    ...each('nestjs-zod.createZodDto nestjs-zod/dto.createZodDto @anatine/zod-nestjs.createZodDto', (({
      args,
    }) => {
      const shape = Shape.in(args[0])
      return shape && shapeValue(classOfSchema, shape)
    }) as Native),
    [`${classOfSchema}.create`]: ({ data }) => (data instanceof Shape ? data.value : unknown),
    ...Object.assign({}, ...checkers.map((one) => methodsOf(one.names, makers(one)))),
    ...methodsOf([path], methods),
    // `z.string().cuid()`: a check that says nothing of how the data is built
    [`${path}.*`]: ({ self }) => self,
  },
  members: {
    ...methodsOf(
      effectSchemas,
      Object.fromEntries(
        Object.entries(effectBasics).map(([name, schema]) => [name, () => checkerValue(new Shape(schema))]),
      ),
    ),
    // `z.object({ ...Order.shape, id: z.string() })`
    [`${path}.shape`]: (self) => {
      const { properties, required } = Shape.in(self)?.schema ?? {}
      const needed = listOf(required)
      return object(
        Object.entries(recordOf(properties)).map(([name, schema]) => [
          name,
          checkerValue(new Shape(recordOf(schema), !needed.includes(name))),
        ]),
      )
    },
    // `z.object({ user: UserDto.schema })`
    [`${classOfSchema}.schema`]: (self) => {
      const shape = Shape.in(self)
      return shape && checkerValue(shape)
    },
    [`${path}.element`]: (self) => checkerValue(new Shape(recordOf(Shape.in(self)?.schema.items))),
    [`${path}.options`]: (self) => list(listOf(Shape.in(self)?.schema.enum).map((one) => text(String(one)))),
    ...each(`${path}.enum ${path}.Enum ${path}.Values`, (self: Value) =>
      object(listOf(Shape.in(self)?.schema.enum).map((one) => [String(one), text(String(one))])),
    ),
  },
}

/** A schema that is written out as JSON Schema, or built by one of these libraries. */
export function schemaIn(value: Value | undefined): JsonObject | undefined {
  const shape = Shape.in(value)
  if (shape) return shape.schema
  const said = plainValue(value)
  if (!isRecord(said)) return undefined
  // A schema with `properties` may omit `type: 'object'`.
  return isRecord(said.properties) && said.type === undefined ? { type: 'object', ...said } : said
}

/** A value that is written out in the code, as plain data. */
export function plainValue(value: Value | undefined): unknown {
  const one = oneOf(value)
  if (one.is === 'text') return plainTextOf(one)
  if (one.is === 'constant') return one.value
  if (one.is === 'list') return one.items.map(plainValue)
  if (one.is === 'object')
    return Object.fromEntries([...one.members].map(([name, member]) => [name, plainValue(member)]))
  return Shape.in(one)?.schema
}
