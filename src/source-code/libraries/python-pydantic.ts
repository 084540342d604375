/*
 * Follows pydantic models through a program: validating gives data the type of the model, and
 * dumping turns an instance back into data with a schema. Dumps with options go through `leftOf`,
 * which removes fields and loosens `required`, and answers undefined where the result can't be
 * told; callers here then yield an unknown value rather than a wrong schema. `pythonPydantic` ties
 * the names of types and calls to these handlers, with the older and newer spellings of a method
 * sharing one.
 */
import { isRecord, type JsonObject, listOf, recordOf } from '../../base/record'
import { type Call, type Knowledge, methodsOf, type Native, type Tracing } from '../program/natives'
import { once } from '../program/once'
import { Shape, shapeValue } from '../program/shape'
import {
  isTrue,
  itemsOf,
  type Located,
  membersOf,
  oneOf,
  plainTextOf,
  shaped,
  type Typed,
  unknown,
  type Value,
} from '../program/values'
import { each, format, namedArgument, number } from '../types/basics'
import { askedIn, withSent } from '../types/given'
import { describedIn, spellingOf } from '../types/pydantic'
import { type Schemas, schemasOf } from '../types/schemas'
import { basic } from './python'
import { readAsJson } from './python-bodies'

// Models of pydantic check what comes, and write what goes.

type Named = Call['named']

/** `pydantic = "^1.10"`, and a program that still says things as version 1 had them */
export const isFirstVersion = once(({ program }: Tracing): boolean => {
  // The first settings file that states a version decides; one that lists pydantic without a
  // number is passed over.
  for (const [path, text] of program.settings) {
    if (!/(?:pyproject\.toml|requirements\.txt|Pipfile)$/.test(path)) continue
    const said = /^\W*pydantic\b(?![-_])([^\n]*)/im.exec(text)?.[1]?.replace(/\[[^\]]*\]/g, '')
    const version = /\d+/.exec(said ?? '')?.[0]
    // `^1.10` counts as the first version, and so does `>=1.10,<2` because of its upper bound.
    // `>=1.10` alone doesn't, as it also lets version 2 in.
    if (said && version) return /<\s*=?\s*[12]\b/.test(said) || (version === '1' && !said.includes('>'))
  }
  const isOld = /^from pydantic import [^\n]*\b(?:validator|root_validator|BaseSettings)\b/m
  const isNew =
    /^from pydantic import [^\n]*\b(?:field_validator|model_validator|ConfigDict)\b|\.model_dump\(|\bpydantic_settings\b/m
  const texts = program.paths.flatMap((path) =>
    path.endsWith('.py') ? (program.excerpt(path, 1, Number.POSITIVE_INFINITY) ?? '') : [],
  )
  // Without a stated version the imports decide, and a single sign of the newer style in any
  // Python file outweighs all older ones.
  return texts.some((one) => isOld.test(one)) && !texts.some((one) => isNew.test(one))
})

const typeOf = ({ code, module }: Located<'type'>): Typed => ({
  type: { is: 'named', name: code.name, of: [] },
  module,
})

/** `User.model_validate(data)` */
const validated: Native = ({ self, args: [data = unknown] }) => {
  const type = oneOf(self)
  if (type.is !== 'type') return data
  const one = oneOf(data)
  // Input that already has a type keeps it, so the first model to validate it wins.
  if (one.is === 'input') one.input.typed ??= typeOf(type)
  return { is: 'instance', typed: typeOf(type) }
}

/** `User.model_validate_json(await request.body())` */
const validatedText: Native = (call) =>
  validated({ ...call, args: [readAsJson(call.args[0], call.tracer.contract) ?? unknown] })

/** `user.model_dump(exclude={'password'})` */
const dumped: Native = ({ self = unknown, named, tracer }) => {
  // `mode` and `by_alias` remove no fields, so with these alone the dump can stay linked to the
  // instance. If the model renames fields and `by_alias` isn't true, it goes on to `leftOf`, which
  // gives up on such a model, and the result is unknown.
  const isWhole = [...named.keys()].every((name) => /^(?:mode|by_alias)$/.test(name))
  // A copy, of which the program may change parts.
  if (isWhole && (isTrue(named.get('by_alias')) || !isRenamed(tracer, self)))
    return { is: 'object', members: new Map(), like: [self] }
  const schemas = schemasOf(tracer)
  const left = leftOf(tracer, self, schemas.ofValue(self), named)
  return left ? shaped(left) : unknown
}

/** Whether a model, or one above it, writes fields by other names than those that it has in the code. */
function isRenamed(tracer: Tracing, value: Value, depth = 0): boolean {
  const one = oneOf(value)
  const typed = one.is === 'type' ? typeOf(one) : one.is === 'instance' ? one.typed : undefined
  const meaning = typed && tracer.meanings.of(typed)
  if (meaning?.is !== 'defined' || depth > 8) return false
  const { code } = meaning
  // An alias may stand in the call that is the field's value or in its type. Only names used for
  // writing count, so `validation_alias` is not looked for.
  const hasAlias = code.fields.some(({ type, value: said }) => {
    const args = (said?.is === 'call' ? said : describedIn(type))?.args ?? []
    return namedArgument(args, 'alias') ?? namedArgument(args, 'serialization_alias')
  })
  // A class-wide spelling renames fields as well, and both are inherited, hence the walk through
  // the bases; the depth limit ends it if they form a loop.
  return (
    hasAlias ||
    spellingOf(code) !== undefined ||
    tracer.meanings.bases(meaning).some((typed) => isRenamed(tracer, { is: 'instance', typed }, depth + 1))
  )
}

/** `{'password'}`, `{'password': True}`; undefined where only a part of something is meant. */
function namesIn(said: Value): string[] | undefined {
  const one = oneOf(said)
  const parts = one.is === 'object' ? [...membersOf(one)] : itemsOf(one).map((item) => [plainTextOf(item)])
  const isWhole = ([name, of]: readonly unknown[]) =>
    name !== undefined && (of === undefined || isTrue(of as Value))
  // One part that isn't whole voids the answer: `{'address': {'street'}}` gives undefined, as
  // dropping all of `address` would remove too much. An empty set gives undefined too.
  return parts.length > 0 && parts.every(isWhole) ? parts.map(([name]) => `${name}`) : undefined
}

/**
 * What is left of the data of a model where it is written with `exclude={'password'}`, `exclude_none=True` and the like.
 * Undefined where that can't be told.
 */
export function leftOf(
  tracer: Tracing,
  model: Value | undefined,
  schema: JsonObject,
  named: Named,
  /** `response_model_exclude` */
  prefix = '',
): JsonObject | undefined {
  const said = (name: string) => named.get(prefix + name)
  const schemas = schemasOf(tracer)
  // With a prefix, aliases are the default and only a stated `by_alias` that isn't true turns them
  // off; without one, the names in the code are the default.
  const isByName = prefix ? said('by_alias') && !isTrue(said('by_alias')) : !isTrue(said('by_alias'))
  if (isByName && model && isRenamed(tracer, model)) return undefined
  const all = isTrue(said('exclude_unset')) || isTrue(said('exclude_defaults'))
  // The map starts empty on each call, since what it holds depends on `all`.
  const sparse = all || isTrue(said('exclude_none')) ? withoutSome(schemas, schema, all, new Map()) : schema
  const [only, not] = ['include', 'exclude'].map((name) => said(name))
  if (!only && !not) return sparse
  const [shown, hidden] = [only && namesIn(only), not && namesIn(not)]
  // The reference is resolved because fields can only be taken out of properties that are at hand;
  // the result is therefore written in place.
  const { properties, required, ...rest } = schemas.resolved(sparse)
  if ((only && !shown) || (not && !hidden) || !isRecord(properties)) return undefined
  // `exclude` wins where both name a field: including `id` and `name` while excluding `name`
  // leaves `id`.
  const isLeft = (name: unknown) =>
    (!shown || shown.includes(`${name}`)) && !(hidden ?? []).includes(`${name}`)
  const kept = listOf(required).filter(isLeft)
  return {
    ...rest,
    properties: Object.fromEntries(Object.entries(properties).filter(([name]) => isLeft(name))),
    ...(kept.length > 0 && { required: kept }),
  }
}

/** @param all whether each field with a default may be missing, or only those without any value */
function withoutSome(
  schemas: Schemas,
  schema: JsonObject,
  all: boolean,
  known: Map<string, JsonObject>,
): JsonObject {
  const within = (one: unknown) => (isRecord(one) ? withoutSome(schemas, one, all, known) : one)
  const { $ref } = schema
  // The loosened model gets a name of its own, `User` becoming `UserSent`, so that the original
  // keeps its `required`. `known` remembers the result by reference, and meeting the same one
  // again takes it from there.
  if (typeof $ref === 'string') {
    const write = () => withoutSome(schemas, schemas.resolved(schema), all, known)
    const name = `${$ref.split('/').at(-1)}Sent`
    return known.get($ref) ?? schemas.declared(name, (one) => known.set($ref, one), write)
  }
  const properties = recordOf(schema.properties)
  const mayBeMissing = (name: string) => all || mayBeNull(recordOf(properties[name]))
  const asked = askedIn(schema)
  // With `exclude_none`, an `id` that can't be null stays required while a `note` that can be null
  // doesn't. Names from `askedIn` stay in either case, and with `all` they are the only ones that
  // do.
  const required = listOf(schema.required).filter(
    (name) => asked.includes(name) || !mayBeMissing(String(name)),
  )
  // The old list has to be taken out, or it would come back through the spread when nothing is
  // required any more.
  const { required: _, ...rest } = schema
  return {
    ...rest,
    ...(schema.items !== undefined && { items: within(schema.items) }),
    ...(Array.isArray(schema.anyOf) && { anyOf: schema.anyOf.map(within) }),
    ...(schema.properties !== undefined && {
      properties: Object.fromEntries(Object.entries(properties).map(([name, one]) => [name, within(one)])),
    }),
    ...(required.length > 0 && { required }),
  }
}

/**
 * This looks at a finished schema, nested `anyOf` included, unlike the function of the same name
 * in the options, which reads arguments.
 */
const mayBeNull = (one: JsonObject): boolean =>
  listOf(one.type).includes('null') ||
  one.type === 'null' ||
  listOf(one.anyOf).some((of) => mayBeNull(recordOf(of)))

/** A price is written as a text, so that none of it is lost; the first version wrote a number. */
const decimal = (tracer: Tracing): JsonObject =>
  isFirstVersion(tracer) ? { ...number } : withSent(format('decimal'), number)

/** `conlist(int, min_length=1)` */
const listOfSome: Native = ({ args, tracer, named }) => {
  // Only the type of the items is used; limits on the length don't reach the schema.
  const of = args[0] ?? named.get('item_type')
  return shaped({ type: 'array', items: schemasOf(tracer).ofValue(basic(of)) })
}

export const pythonPydantic: Knowledge = {
  types: each('Decimal decimal.Decimal condecimal pydantic.condecimal', decimal),
  calls: {
    ...methodsOf(['pydantic.BaseModel', 'sqlmodel.SQLModel'], {
      ...each('model_validate parse_obj model_construct', validated),
      ...each('model_validate_json parse_raw', validatedText),
      ...each('model_dump dict', dumped),
      ...each('model_json_schema schema', (({ self = unknown, tracer }) =>
        shapeValue('pydantic.schema', new Shape(schemasOf(tracer).ofValue(self)))) as Native),
    }),
    ...each('pydantic.conlist pydantic.conset', listOfSome),
    // `jsonable_encoder(order)` is what an answer has anyway.
    'fastapi.encoders.jsonable_encoder': ({ args, named, tracer }) => {
      const one = args[0] ?? named.get('obj') ?? unknown
      // A `custom_encoder` doesn't change the result here. Any other option, such as
      // `exclude_none`, sends the value through `leftOf`.
      const isPlain = [...named.keys()].every((name) => /^(?:obj|custom_encoder)$/.test(name))
      const left = isPlain ? undefined : leftOf(tracer, one, schemasOf(tracer).ofValue(one), named)
      return isPlain ? one : left ? shaped(left) : unknown
    },
  },
}
