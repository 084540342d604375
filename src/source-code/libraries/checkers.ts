import { type JsonObject, listOf, recordOf } from '../../base/record'
import { type Call, type Knowledge, methodsOf, type Native } from '../program/natives'
import { checked, fieldsIn, Shape, shapeValue, withFields } from '../program/shape'
import {
  list,
  membersOf,
  object,
  oneOf,
  outside,
  shaped,
  text,
  unknown,
  type Value,
  wholesIn,
} from '../program/values'
import { anything, binary, boolean, each, format, integer, number, string } from '../types/basics'
import { anyOf, orNull } from '../types/combined'
import { askedIn, withSent } from '../types/given'
import { schemasOf } from '../types/schemas'
import {
  checkerSteps,
  checkerValue,
  checkSafely,
  choice,
  demand,
  extended,
  kinds,
  objectOf,
  shapeOf,
  steps,
} from './checker-steps'
import { plainValue, schemaIn } from './written-schemas'

// Libraries with which scripts describe and check data. They differ in names and in whether a member must be there.

interface Checker {
  /** What the library is imported as. */
  names: readonly string[]
  /** Members may be missing unless the code says otherwise. */
  isOptional?: boolean
  /** What may be anything may be missing, too. */
  mayLackAny?: boolean
  kind?: string
}

/** `password: z.undefined()`: there is no such property. */
const nothing: JsonObject = { not: {} }

const basics: Record<string, JsonObject> = {
  ...each('string str String templateLiteral', string),
  ...each('number float float32 float64 Number Numeric', number),
  ...each('int integer int32 uint32 int64 Integer bigint', integer),
  ...each('boolean bool Boolean BooleanString', boolean),
  stringbool: withSent(boolean, string),
  ...each('date Date', format('date-time')),
  email: format('email'),
  ...each('uuid uuidv4 guid', format('uuid')),
  ...each('cuid cuid2 nanoid ulid base64 jwt', string),
  url: format('uri'),
  'iso.datetime': format('date-time'),
  'iso.date': format('date'),
  ...each('null Null', { type: 'null' }),
  ...each('undefined never void forbidden Undefined Never Void', nothing),
  ...each('any unknown mixed Any Unknown json', anything),
  Files: { type: 'array', items: binary },
  ...each('File file blob binary', binary),
}

/** `z.instanceof(File)` */
const ofClass: Record<string, JsonObject> = {
  ...each('File Blob Buffer Uint8Array ReadableStream', binary),
  Date: format('date-time'),
}

/** Options of these names are said of the data, others of how it is checked: `Type.String({ format: 'email' })`. */
const isSaid =
  /^(?:format|pattern|default|description|title|multipleOf|examples?|(?:exclusive)?[mM](?:in|ax)(?:imum|Length|Items|Properties)?)$/

function makers({ isOptional = false, mayLackAny = false, kind }: Checker): Record<string, Native> {
  const make =
    (schema: (call: Call) => JsonObject, mayLack = isOptional, isGiven = false): Native =>
    (call) => {
      const made = schema(call)
      const options = call.args.at(-1)
      const said = (options?.is === 'object' && made.type !== 'object' ? [...options.members] : []).flatMap(
        ([name, value]) => {
          const found = isSaid.test(name) ? plainValue(value) : undefined
          return /^(?:string|number|boolean)$/.test(typeof found) ? [[name, found]] : []
        },
      )
      const whole = said.length > 0 ? { ...made, ...Object.fromEntries(said) } : made
      return checkerValue(new Shape(whole, mayLack, isGiven), kind)
    }
  const inner = (value: Value | undefined) => shapeOf(value).schema
  const around =
    (step: Native): Native =>
    (call) =>
      step({ ...call, self: checkerValue(shapeOf(call.args[0]), kind), args: call.args.slice(1) })
  return {
    ...Object.fromEntries(
      Object.entries(basics).flatMap(([name, schema]) => {
        // What may be anything may be missing in a request, and an answer mostly has it.
        const isLoose = mayLackAny && schema === anything
        const one = make(() => schema, isOptional || isLoose, isLoose)
        return [
          [name, one],
          [`coerce.${name}`, one],
        ]
      }),
    ),
    ...each('object strictObject looseObject interface Object Struct type Cookie Form', ((call) => {
      const schema = objectOf(call.args[0])
      // An object of Yup that is left out is checked as an empty one.
      const mayLack = kind === kinds.yup ? askedIn(schema).length === 0 : isOptional
      return make(() => schema, mayLack)(call)
    }) as Native),
    objectWithRest: make(({ args }) => ({ ...objectOf(args[0]), additionalProperties: inner(args[1]) })),
    ...each(
      'array Array set',
      make(({ args }) => ({ type: 'array', items: inner(args[0]) })),
    ),
    ...each(
      'tuple Tuple',
      make(({ args }) => ({
        type: 'array',
        items: anyOf((args[0]?.is === 'list' ? args[0].items : args).map(inner)),
      })),
    ),
    ...each(
      'record Record map',
      make(({ args }) => {
        // `z.record(z.string(), { message: 'Which?' })`
        const held = args.findLast((one) => Shape.in(one)) ?? args.at(-1)
        return { type: 'object', additionalProperties: inner(held) }
      }),
    ),
    partialRecord: make(({ args }) => {
      const names = listOf(inner(args[0]).enum)
      const field = { schema: inner(args[1]), isNeeded: false, isGiven: false }
      return withFields(
        { type: 'object' },
        names.map((name) => [String(name), field]),
      )
    }),
    ...each(
      'enum nativeEnum enum_ picklist enums Enum UnionEnum',
      make(({ args, tracer }) => {
        const one = oneOf(args[0])
        // `z.enum(Role)`, which a schema of Prisma lists
        if (one.is === 'outside') return tracer.described(one.path) ?? {}
        if (one.is === 'type') {
          const schemas = schemasOf(tracer)
          const { description: _, ...said } = schemas.resolved(schemas.ofValue(one))
          return said
        }
        return choice((one.is === 'list' ? one.items : [...membersOf(one).values()]).map(plainValue))
      }),
    ),
    ...each(
      'literal Literal',
      make(({ args }) => {
        // `Schema.Literal('open', 'closed')`, `z.literal(['open', 'closed'])`
        const values = args[0]?.is === 'list' ? args[0].items : args.filter(({ is }) => is !== 'object')
        return values.length === 1 ? { const: plainValue(values[0]) ?? null } : choice(values.map(plainValue))
      }),
    ),
    ...each('union discriminatedUnion variant alternatives Union xor', ((call) => {
      const all = call.args.flatMap((one) => (one.is === 'list' ? one.items : Shape.in(one) ? [one] : []))
      const isMissing = all.some((one) => Shape.in(one)?.isOptional)
      return make(() => anyOf(all.map(inner)), isOptional || isMissing)(call)
    }) as Native),
    // `Joi.valid(1, 2)`
    valid: make(({ args }) => choice(args.map(plainValue))),
    ...each('intersection intersect Intersect Composite assign', ({ args }) => {
      const [first, ...rest] = args.flatMap((one) => (one.is === 'list' ? one.items : [one]))
      const shape = Shape.in(first)
      return shape ? checkerValue(extended(shape, rest), kind) : unknown
    }),
    // `v.optional(v.string(), 'none')`
    ...each('optional Optional exactOptional undefinedable', ({ args: [of, usual], ...call }) =>
      usual && usual.is !== 'object'
        ? steps.default!({ ...call, self: checkerValue(shapeOf(of)), args: [usual] })
        : checkerValue(new Shape(inner(of), true), kind),
    ),
    ...each('nullish Nullish', ({ args }) => checkerValue(new Shape(orNull(inner(args[0])), true), kind)),
    ...each('nullable Nullable NullOr', ({ args }) =>
      checkerValue(new Shape(orNull(inner(args[0])), isOptional), kind),
    ),
    ...each('fallback defaulted _default prefault', around(steps.default!)),
    ...each('nonOptional nonNullish', around(steps.defined!)),
    // `v.parse(schema, value)`, `Joi.attempt(value, schema)`
    ...each('parse parseAsync', withSchema(demand)),
    ...each('safeParse safeParseAsync', withSchema(checkSafely)),
    ...each('attempt assert create mask', ({ args: [value = unknown, schema = unknown], ...call }: Call) =>
      withSchema(demand)({ ...call, args: [schema, value] }),
    ),
    // `Type.Omit(user, ['id'])`, `v.partial(user)`
    ...each('Omit omit', around(steps.omit!)),
    ...each('Pick pick', around(steps.pick!)),
    ...each('Partial partial', around(steps.partial!)),
    ...each('Required required', around(steps.required!)),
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
    // `Type.Unsafe<Kind>({ type: 'string', enum: kinds })`
    Unsafe: make(({ args }) => schemaIn(args[0]) ?? {}),
    // `Type.Recursive((self) => Type.Object({ parts: Type.Array(self) }))`
    ...each('Recursive', ({ args: [make = unknown], tracer, module }) =>
      tracer.call(make, [checkerValue(new Shape(anything))], module),
    ),
    // `Joi.compile({ body, query })`
    ...each('compile', ({ args }: Call) => checkerValue(new Shape(inner(args[0])), kind)),
    ...each('lazy preprocess', ({ args, tracer, module }) => {
      const last = args.at(-1)
      return last?.is === 'function' ? tracer.call(last, [], module) : last
    }),
    ...each(
      'instanceof instance',
      make(({ args: [of] }) => {
        const one = oneOf(of)
        return { ...(one.is === 'outside' && ofClass[one.path]) }
      }),
    ),
    // `z.custom<Kind>((value) => kinds.has(value))`
    custom: make(({ types: [typed], tracer }) => (typed ? schemasOf(tracer).ofType(typed) : {})),
    // `pipe(string(), minLength(1))` says what others say as `string().min(1)`.
    pipe: (call) =>
      call.args.reduce((whole, one) => {
        const name = one.is === 'outside' ? /\.(\w+)\(\)$/.exec(one.path)?.[1] : undefined
        const step = name && Object.hasOwn(steps, name) ? steps[name] : undefined
        if (step && one.is === 'outside')
          return step({ ...call, self: whole, args: [...(one.args ?? [])] }) ?? whole
        const [said, shape] = [Shape.in(one)?.schema, Shape.in(whole)]
        return said && shape ? checkerValue(shape.with(said), kind) : whole
      }),
  }
}

const withSchema =
  (check: Native): Native =>
  (call) =>
    check({ ...call, self: call.args[0], args: call.args.slice(1) })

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
    names: ['zod', 'zod.z', 'zod.default', 'zod/v4', 'zod/v4.z', 'zod/v3.z', '@hono/zod-openapi.z'],
    mayLackAny: true,
  },
  { names: ['valibot', 'superstruct'] },
  {
    names: [
      '@sinclair/typebox.Type',
      'typebox.Type',
      '@fastify/type-provider-typebox.Type',
      'typebox',
      'elysia.t',
    ],
  },
  { names: effectSchemas },
  // What a program is told when it starts.
  { names: ['envalid'] },
  { names: ['joi', 'joi.default', '@hapi/joi', 'celebrate.Joi'], isOptional: true, kind: kinds.joi },
  { names: ['yup', 'yup.default'], isOptional: true, kind: kinds.yup },
]

// ---- Schemas that something else checks

const compiled = 'checker.compiled'
const ajv = ['ajv', 'ajv.default', 'ajv.Ajv', 'ajv/dist/2019', 'ajv/dist/2020'].map((name) => `${name}()`)
const values = ['@sinclair/typebox/value.Value', 'typebox/value.Value', 'typebox/value']

/** `ajv.compile(schema)`, `TypeCompiler.Compile(schema)` */
const compile: Native = ({ args: [schema] }) => {
  const said = schemaIn(schema)
  return said ? shapeValue(compiled, new Shape(said)) : undefined
}

const checkBy = (value: Value | undefined, schema: Value | undefined): Value => {
  const said = schemaIn(schema)
  if (said) return checked(value, said)
  for (const whole of wholesIn(value)) whole.isPassedOn = true
  return unknown
}

/** Whether data is right: it is what the schema says from then on. */
const tests =
  (find: (call: Call) => Value): Native =>
  (call) => {
    find(call)
    return shaped(boolean)
  }

/** `class Order extends createZodDto(orderSchema) {}` */
const classOfSchema = 'checker.class'

export const checkerLibrary: Knowledge = {
  calls: {
    // `Joi.extend((joi) => ({ type: 'list', base: joi.array() }))` can do all that Joi can.
    ...each('joi.extend joi.default.extend @hapi/joi.extend', () => outside('joi')),
    ...each('nestjs-zod.createZodDto nestjs-zod/dto.createZodDto @anatine/zod-nestjs.createZodDto', (({
      args,
    }) => {
      const shape = Shape.in(args[0])
      return shape && shapeValue(classOfSchema, shape)
    }) as Native),
    [`${classOfSchema}.create`]: ({ data }) => (data instanceof Shape ? data.value : unknown),
    ...Object.assign({}, ...checkers.map((one) => methodsOf(one.names, makers(one)))),
    ...checkerSteps,
    ...methodsOf(ajv, {
      compile,
      validate: tests(({ args: [schema, value] }) => checkBy(value, schema)),
    }),
    '@sinclair/typebox/compiler.TypeCompiler.Compile': compile,
    [compiled]: tests(({ data, args: [value] }) => checkBy(value, shapeValue(compiled, data as Shape))),
    ...methodsOf([compiled], {
      Check: tests(({ self, args: [value] }) => checkBy(value, self)),
      Decode: ({ self, args: [value] }) => checkBy(value, self),
    }),
    ...methodsOf(values, {
      ...each('Decode Parse Cast Convert Clean Default', ({ args }: Call) => checkBy(args.at(-1), args[0])),
      Check: tests(({ args }) => checkBy(args.at(-1), args[0])),
    }),
  },
  members: {
    ...methodsOf(
      effectSchemas,
      Object.fromEntries(
        Object.entries(effectBasics).map(([name, schema]) => [name, () => checkerValue(new Shape(schema))]),
      ),
    ),
    // `z.object({ ...Order.shape, id: z.string() })`; `yup.object().shape({ … })` is another thing.
    ...each(`${kinds.usual}.shape ${kinds.usual}.entries`, (self: Value) => {
      const fields = fieldsIn(Shape.in(self)?.schema ?? {})
      return object(
        fields.map(([name, { schema, isNeeded, isGiven }]) => [
          name,
          checkerValue(new Shape(schema, !isNeeded, isGiven)),
        ]),
      )
    }),
    // `z.object({ user: UserDto.schema })`
    [`${classOfSchema}.schema`]: (self) => {
      const shape = Shape.in(self)
      return shape && checkerValue(shape)
    },
    [`${kinds.usual}.element`]: (self) => checkerValue(new Shape(recordOf(Shape.in(self)?.schema.items))),
    [`${kinds.usual}.options`]: (self) =>
      list(listOf(Shape.in(self)?.schema.enum).map((one) => text(String(one)))),
    ...each(`${kinds.usual}.enum ${kinds.usual}.Enum ${kinds.usual}.Values`, (self: Value) =>
      object(listOf(Shape.in(self)?.schema.enum).map((one) => [String(one), text(String(one))])),
    ),
  },
}
