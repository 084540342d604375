import { isRecord, type JsonObject, recordOf } from '../../base/record'
import { notNull } from '../program/filled'
import { type Call, type Knowledge, methodsOf, type Native, type Tracing } from '../program/natives'
import {
  type Input,
  instanceOf,
  itemsOf,
  list,
  membersOf,
  oneOf,
  plainTextOf,
  shaped,
  unknown,
  type Value,
  wholesIn,
} from '../program/values'
import { boolean, each, integer, isAnything } from '../types/basics'
import { askedIn } from '../types/given'
import { isEmpty } from '../types/left-open'
import { type Schemas, schemasOf } from '../types/schemas'
import { type Columns, tellColumn, tellColumns } from './stored-columns'

// Where scripts keep their data, and what they get back from there.

/** What a store gives for a question: one thing, many, or how many. */
const answers = (entity: (call: Call) => Value): Record<string, Native> => {
  const many: Native = (call) => list([entity(call)], true)
  const one: Native = (call) => {
    for (const whole of call.args.flatMap((arg) => wholesIn(arg))) whole.isPassedOn = true
    return entity(call)
  }
  const byKey: Native = (call) => {
    const [key] = call.args
    const columns = columnsIn(schemasOf(call.tracer), notNull(entity(call)))
    const { schema } = columns('_id') ?? columns('id') ?? {}
    if (schema && key) tellColumn(schema, key)
    return one(call)
  }
  return {
    ...each('findById findByIdAndUpdate findByIdAndDelete findByPk', byKey),
    ...each(
      'findOne findOneAndUpdate findOneAndDelete findUnique findUniqueOrThrow findFirst findFirstOrThrow findOneBy findOneByOrFail findOneOrFail create save update upsert delete insert preload merge findOrCreate',
      one,
    ),
    ...each(
      'find findAll findMany findBy all query insertMany bulkCreate createManyAndReturn findAndCount',
      many,
    ),
    // What comes out of a pipeline has other fields, unless it only chooses.
    aggregate: (call) => {
      const stages = itemsOf(call.args[0]).flatMap((one) => [...membersOf(one).keys()])
      const isChoice =
        stages.length > 0 && stages.every((one) => /^\$(?:match|sort|limit|skip|sample)$/.test(one))
      return isChoice ? many(call) : list([unknown], true)
    },
    findAndCountAll: (call) => ({
      is: 'object',
      members: new Map([
        ['count', shaped(integer)],
        ['rows', many(call) ?? unknown],
      ]),
    }),
    findAndCount: (call) => list([many(call) ?? unknown, shaped(integer)]),
    ...each('count countDocuments estimatedDocumentCount countBy', () => shaped(integer)),
    ...each('exists', () => shaped(boolean)),
  }
}

/** The columns of a thing that a store keeps. */
function columnsIn(schemas: Schemas, row: Value | JsonObject): Columns {
  const schema = 'is' in row ? schemas.ofValue(row as Value) : row
  const properties = recordOf(schemas.resolved(schema).properties)
  return (field) => {
    const held = Object.hasOwn(properties, field)
      ? oneOf(notNull(shaped(recordOf(properties[field]))))
      : unknown
    if (held.is !== 'shaped' || (isEmpty(held.schema) && !isAnything(held.schema))) return undefined
    const isThing = isRecord(schemas.resolved(held.schema).properties)
    return { schema: held.schema, ...(isThing && { of: columnsIn(schemas, held.schema) }) }
  }
}

/**
 * Whether a part of a request is in there: `{ where: { name: request.body.name } }`. There may be no such thing, while the
 * one who has signed in is always found.
 */
export const holdsPart = (value: Value, depth = 0): boolean => {
  const one = oneOf(value)
  if (one.is === 'input') return one.input.isPart
  return depth < 6 && [...itemsOf(one), ...membersOf(one).values()].some((part) => holdsPart(part, depth + 1))
}

/** The same thing of a store; what came with the request is what its columns hold. */
const comparing =
  (entity: (call: Call) => Value) =>
  (call: Call): Value => {
    const found = entity(call)
    const asked = call.args.filter((one) => one.is !== 'input' && holdsPart(one))
    const columns = asked.length > 0 ? columnsIn(schemasOf(call.tracer), notNull(found)) : undefined
    for (const one of columns ? asked : []) tellColumns(one, columns!)
    return found
  }

/** `body`, `{ ...body, isNew: true }` */
const holds = (value: Value, body: Input): boolean =>
  value.is === 'input'
    ? value.input === body
    : value.is === 'object' && (value.like ?? []).some((one) => holds(one, body))

/**
 * A new thing of a store, or a change of one: what came with the request is what is kept there.
 * @param whole all that it may have: `new User({ name: request.body.name })` fails without a name, if each has one
 */
export function takeIn(
  { contract }: Pick<Tracing, 'contract'>,
  given: readonly Value[],
  whole: JsonObject,
  isNew: boolean,
): void {
  const needed = isNew ? askedIn(whole) : []
  for (const [name, one] of given.flatMap((value) => [...membersOf(value)]))
    if (one.is === 'input' && one.input.isPart && needed.includes(name)) one.input.required ??= true
  const { body } = contract
  // Whatever else the code says of it is closer.
  if (!given.some((one) => holds(one, body)) || body.isSaid || body.typed) return
  const { _id, id, __v, createdAt, updatedAt, ...all } = recordOf(whole.properties)
  // Fields that the program sets itself are not sent.
  const written = new Set([
    ...given.flatMap((one) => (one.is === 'object' ? [...one.members.keys()] : [])),
    ...body.written.keys(),
  ])
  const own = Object.entries(all).filter(([name]) => !written.has(name) || body.members.has(name))
  const names = new Set(own.map(([name]) => name))
  if (own.length === 0 || [...body.members.keys()].some((name) => !names.has(name))) {
    // It keeps more than the code names.
    body.isPassedOn = true
    return
  }
  // `if (!request.body.shop_id) return response.status(400).end()`, whatever the column says
  const asked = [...body.members].flatMap(([name, one]) => (one.required === true ? [name] : []))
  const required = [...new Set([...needed.map(String), ...asked])].filter((name) => names.has(name))
  body.schema = {
    type: 'object',
    properties: Object.fromEntries(own),
    ...(required.length > 0 && { required }),
  }
}

const taking =
  (isNew: boolean, entity: (call: Call) => Value, kept: Kept): Native =>
  (call) => {
    const value = entity(call)
    const schemas = schemasOf(call.tracer)
    const isSent = call.args.some((one) => holdsPart(one) || holds(one, call.tracer.contract.body))
    if (isSent) takeIn(call.tracer, call.args, kept(call) ?? schemas.resolved(schemas.ofValue(value)), isNew)
    return value
  }

/**
 * What a store is given to keep.
 * @param kept what that is, where it hands out something else
 */
export function keeping(of: (call: Call) => Value, kept: Kept = () => undefined): Record<string, Native> {
  const entity = comparing(of)
  return {
    ...answers(entity),
    ...each('create', taking(true, entity, kept)),
    ...each('findByIdAndUpdate findOneAndUpdate updateOne update', taking(false, entity, kept)),
  }
}
type Kept = (call: Call) => JsonObject | undefined

/** What a function takes out of the data that it is given, or that it is a method of, before that is sent. */
export function namesTakenOut({ program }: Tracing, does: Value | undefined): string[] {
  const one = oneOf(does)
  if (one.is !== 'function') return []
  const source = program.excerpt(one.scope.module.path, one.code.line, one.code.lastLine)
  // `delete user.password`, `const { password, ...rest } = user.toObject()`
  const deleted = source.matchAll(/\bdelete\s+\w+(?:\.(\w+)|\[['"](\w+)['"]\])/g)
  const apart = source.matchAll(/\{([\w\s,:]*),\s*\.\.\.\w+\s*\}\s*=/g)
  return [
    ...Array.from(deleted, ([, name, other]) => (name ?? other)!),
    ...Array.from(apart, ([, names = '']) => names.match(/\w+(?=\s*(?:[,:]|$))/g) ?? []).flat(),
  ]
}

const steps: Record<string, Native> = {
  // Between a question and its answer
  ...each(
    'populate sort limit skip select lean exec where equals session sortBy collation orFail order include attributes',
    ({ self }: Call) => self,
  ),
  // Of what was found: without it, there is an error.
  ...each('save reload toObject toJSON', ({ self }: Call) => self && notNull(self)),
}

// ---- Stores whose things are instances of classes

export const entityOfType = (call: Call): Value => {
  const one = oneOf(call.self)
  return one.is === 'type' ? instanceOf(one) : one.is === 'instance' ? one : unknown
}

export const scriptStores: Knowledge = {
  calls: {
    ...methodsOf(['any'], steps),
    // `user.get({ plain: true })`, `user.get('name')`
    'shaped.get': ({ tracer, self = unknown, args: [name], module }) => {
      const said = plainTextOf(name)
      return said === undefined ? self : tracer.member(self, said, module)
    },
  },
}
