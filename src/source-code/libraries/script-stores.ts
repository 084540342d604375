import { isRecord, type JsonObject, listOf, recordOf } from '../../base/record'
import { notNull } from '../program/filled'
import { type Call, type Knowledge, methodsOf, type Native, type Tracing } from '../program/natives'
import { once } from '../program/once'
import { Shape, shapeValue } from '../program/shape'
import {
  type Input,
  isFalse,
  isTrue,
  itemsOf,
  type Located,
  list,
  membersOf,
  oneOf,
  outside,
  plainTextOf,
  shaped,
  unknown,
  type Value,
  wholesIn,
} from '../program/values'
import { anything, boolean, each, format, integer, isAnything, number, string } from '../types/basics'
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
    const columns = columnsIn(schemasOf(call.tracer), entity(call))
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

/** Whether a part of a request is in there: `{ where: { name: request.body.name } }`. */
const holdsPart = (value: Value, depth = 0): boolean => {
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
    const columns = asked.length > 0 ? columnsIn(schemasOf(call.tracer), found) : undefined
    for (const one of columns ? asked : []) tellColumns(one, columns!)
    return found
  }

/** `body`, `{ ...body, isNew: true }` */
const holds = (value: Value, body: Input): boolean =>
  value.is === 'input'
    ? value.input === body
    : value.is === 'object' && (value.like ?? []).some((one) => holds(one, body))

/** `new User({ name: request.body.name })` fails without a name, if each has one. */
function needColumns({ tracer, args }: Call, value: Value): void {
  const sent = args.flatMap((one) => [...membersOf(one)]).filter(([, one]) => one.is === 'input')
  if (sent.length === 0) return
  const schemas = schemasOf(tracer)
  const needed = listOf(schemas.resolved(schemas.ofValue(value)).required)
  for (const [name, one] of sent)
    if (one.is === 'input' && one.input.isPart && needed.includes(name)) one.input.required ??= true
}

/** `new User(request.body)`: what is kept as it came has the members of whatever is kept there. */
const taking =
  (isNew: boolean, entity: (call: Call) => Value): Native =>
  (call) => {
    const { body } = call.tracer.contract
    const value = entity(call)
    if (isNew) needColumns(call, value)
    const isSent = call.args.some((one) => holds(one, body))
    // Whatever else the code says of it is closer.
    if (!isSent || body.isSaid || body.typed) return value
    const schemas = schemasOf(call.tracer)
    const { properties, required } = kept(call) ?? recordOf(schemas.resolved(schemas.ofValue(value)))
    const { _id, id, createdAt, updatedAt, ...all } = recordOf(properties)
    // Fields that the program sets itself are not sent.
    const given = new Set([
      ...call.args.flatMap((one) => (one.is === 'object' ? [...one.members.keys()] : [])),
      ...body.written.keys(),
    ])
    const own = Object.fromEntries(
      Object.entries(all).filter(([name]) => !given.has(name) || body.members.has(name)),
    )
    const isKnown = [...body.members.keys()].every((name) => Object.hasOwn(own, name))
    if (!isKnown || Object.keys(own).length === 0) {
      // It keeps more than the code names.
      body.isPassedOn = true
      return value
    }
    // `if (!request.body.shop_id) return response.status(400).end()`, whatever the column says
    const asked = [...body.members].flatMap(([name, one]) => (one.required === true ? [name] : []))
    const needed = [...new Set([...(isNew ? listOf(required) : []), ...asked])].filter((name) =>
      Object.hasOwn(own, String(name)),
    )
    body.schema = {
      type: 'object',
      properties: own,
      ...(needed.length > 0 && { required: needed }),
    }
    return value
  }

/** What a store keeps, where it hands out something else. */
const kept = ({ tracer, self, data }: Call): JsonObject | undefined => {
  const one = oneOf(self)
  const own = modelIn({ tracer }, data ?? (one.is === 'outside' ? one.data : undefined))
  return isRecord(own.kept) ? own.kept : undefined
}

/** What a store is given to keep. */
export function keeping(of: (call: Call) => Value): Record<string, Native> {
  const entity = comparing(of)
  return {
    ...answers(entity),
    ...each('create', taking(true, entity)),
    ...each('findByIdAndUpdate findOneAndUpdate updateOne update', taking(false, entity)),
  }
}

/** Steps between a question and its answer. */
const steps = each(
  'save reload populate sort limit skip select lean exec where equals session sortBy collation toObject toJSON orFail order include attributes',
  ({ self }: Call) => self,
)

// ---- Mongoose

const mongooseKinds: Record<string, JsonObject> = {
  String: string,
  Number: number,
  Boolean: boolean,
  Date: format('date-time'),
  ObjectId: string,
  Decimal128: number,
  Map: { type: 'object' },
  Mixed: anything,
  Buffer: format('byte'),
}

function mongooseField(value: Value): Shape {
  const one = oneOf(value)
  if (one.is === 'list')
    return new Shape({ type: 'array', items: mongooseField(one.items[0] ?? unknown).schema }, true)
  if (one.is === 'outside') {
    const shape = Shape.in(one)
    return shape ?? new Shape({ ...mongooseKinds[one.path.split('.').at(-1)!] }, true)
  }
  const said = membersOf(one)
  const type = said.get('type')
  if (!type) return new Shape(one.is === 'object' ? mongooseObject(one) : {}, true)
  const choices = said.get('enum')
  const names = (choices?.is === 'list' ? choices.items : [...membersOf(choices).values()]).map(plainTextOf)
  const needed = said.get('required')
  const isNeeded = isTrue(needed) || (needed?.is === 'list' && isTrue(needed.items[0]))
  const schema = mongooseField(type).schema
  return new Shape(
    { ...schema, ...(names.length > 0 && !names.includes(undefined) && { enum: names }) },
    !isNeeded,
  )
}

function mongooseObject(value: Value): JsonObject {
  // `select: false` leaves a field out of results, unless a query names it.
  const shown = [...membersOf(value)].filter(([, one]) => !isFalse(membersOf(one).get('select')))
  const fields = shown.map(([name, one]) => [name, mongooseField(one)] as const)
  const required = fields.flatMap(([name, shape]) => (shape.isOptional ? [] : [name]))
  return {
    type: 'object',
    properties: Object.fromEntries(fields.map(([name, shape]) => [name, shape.schema])),
    ...(required.length > 0 && { required }),
  }
}

const mongooseSchema: Native = ({ args, tracer }) => {
  const { properties, ...rest } = mongooseObject(args[0] ?? unknown)
  const hasTimes =
    isTrue(membersOf(args[1]).get('timestamps')) || membersOf(args[1]).get('timestamps')?.is === 'object'
  const times = hasTimes ? { createdAt: format('date-time'), updatedAt: format('date-time') } : {}
  const shape = new Shape({ ...rest, properties: { ...recordOf(properties), ...times } })
  writtenAnew.set(shape, { fields: membersOf(args[0]), without: new Set(), more: {} })
  noteWriting(tracer, shape, membersOf(args[1]).get('toJSON'))
  return shapeValue('mongoose.schema', shape)
}

/** What things of a schema lose and gain before they are sent: `toJSON: { transform }`. */
interface WrittenAnew {
  fields: ReadonlyMap<string, Value>
  without: Set<string>
  more: JsonObject
}
const writtenAnew = new WeakMap<Shape, WrittenAnew>()

/** @param how options for that, or a function that does it */
function noteWriting({ program }: Tracing, shape: Shape | undefined, how: Value | undefined): void {
  const anew = shape && writtenAnew.get(shape)
  if (!anew) return
  if (isTrue(membersOf(how).get('virtuals'))) anew.more.id = string
  const one = oneOf(membersOf(how).get('transform') ?? how)
  if (one.is !== 'function') return
  const source = program.excerpt(one.scope.module.path, one.code.line, one.code.lastLine)
  for (const [, name] of source.matchAll(/\bdelete\s+\w+\.(\w+)/g)) anew.without.add(name!)
  // `const { password, ...rest } = user.toObject()`
  for (const [, names = ''] of source.matchAll(/\{([\w\s,:]*),\s*\.\.\.\w+\s*\}\s*=/g))
    for (const name of names.match(/\w+(?=\s*(?:[,:]|$))/g) ?? []) anew.without.add(name)
  if (/\.id\s*=\s*\w+\._id\b/.test(source)) anew.more.id = string
  // `if (schema.paths[path].options.private) …`: fields may be marked.
  for (const [, mark] of source.matchAll(/\.options\.(\w+)/g))
    for (const [name, field] of anew.fields) if (isTrue(membersOf(field).get(mark!))) anew.without.add(name)
}

function writtenBy(shape: Shape, schema: JsonObject): JsonObject {
  const { without, more } = writtenAnew.get(shape) ?? { without: new Set<string>(), more: {} }
  if (without.size === 0 && Object.keys(more).length === 0) return schema
  const left = Object.entries(recordOf(schema.properties)).filter(([name]) => !without.has(name))
  const required = listOf(schema.required).filter((name) => !without.has(String(name)))
  const { required: _, ...rest } = schema
  return {
    ...rest,
    properties: { ...more, ...Object.fromEntries(left) },
    ...(required.length > 0 && { required }),
  }
}

/** Models by their names: `mongoose.model('User')` gives the one that another file has made. */
const mongooseModels = once((): Map<string, JsonObject> => new Map<string, JsonObject>())

/** What is known of a model that may have been asked for before it was made. */
const modelIn = ({ tracer }: Pick<Call, 'tracer'>, data: unknown): JsonObject => {
  const own = recordOf(data)
  return typeof own.named === 'string' ? (mongooseModels(tracer).get(own.named) ?? {}) : own
}

/** A model is a component of its own name; each of its things has a key. */
const mongooseModel: Native = (call) => {
  const { args, types } = call
  const shape = Shape.in(args[1])
  const name = plainTextOf(args[0])
  const schemas = schemasOf(call.tracer)
  const made = (data: JsonObject) => {
    if (name) mongooseModels(call.tracer).set(name, data)
    return outside('mongoose.Model', { data })
  }
  const typed = types[0] ? schemas.ofType(types[0]) : {}
  if (Object.keys(typed).length > 0) return made({ schema: typed })
  if (name && args.length === 1) return outside('mongoose.Model', { data: { named: name } })
  const schema = shape && {
    ...shape.schema,
    properties: { _id: string, ...recordOf(shape.schema.properties) },
  }
  if (!schema || !name) return outside('mongoose.Model')
  const written = writtenBy(shape, schema)
  return made({ schema: schemas.named(name, written), ...(written !== schema && { kept: schema }) })
}

const dataOf = ({ tracer, self, data: own }: Call): Value => {
  const one = oneOf(self)
  const data = modelIn({ tracer }, isRecord(own) ? own : one.is === 'outside' ? one.data : undefined)
  // A thing of a store may have got more than its columns.
  return isRecord(data.schema) ? { is: 'shaped', schema: data.schema, isTyped: true } : unknown
}

// ---- Stores whose things are instances of classes

export const entityOfType = (call: Call): Value => {
  const one = oneOf(call.self)
  return one.is === 'type' ? instanceOf(one) : one.is === 'instance' ? one : dataOf(call)
}
const instanceOf = ({ code, module }: Located<'type'>): Value => ({
  is: 'instance',
  typed: { type: { is: 'named', name: code.name, of: [] }, module },
})

// ---- TypeORM: a repository says of which type it is

export const entityOfTypes = ({ self, tracer }: Call): Value => {
  const one = oneOf(self)
  const typed = one.is === 'outside' ? one.types?.[0] : undefined
  const data = one.is === 'outside' ? (one.data as Value | undefined) : undefined
  return typed ? tracer.instance(typed) : data?.is === 'type' ? instanceOf(data) : unknown
}

/** All that a question says that asks for no related rows: `{ where: { id }, order: { name: 'ASC' } }` */
const ofOneTable = /^(?:where|order|skip|take|select|cache|lock|withDeleted|comment)$/

/** Rows of one table alone, where nothing asks for those that belong to them. */
const bareEntity = (call: Call): Value => {
  const found = entityOfTypes(call)
  const [how, another] = call.args
  const names = [...membersOf(how).keys()]
  const isBare = !another && (!how || (names.length > 0 && names.every((name) => ofOneTable.test(name))))
  return found.is === 'instance' && isBare ? { ...found, isBare } : found
}

export const scriptStores: Knowledge = {
  calls: {
    ...each(
      'mongoose.Schema mongoose.default.Schema @nestjs/mongoose.SchemaFactory.createForClass',
      mongooseSchema,
    ),
    ...each('mongoose.model mongoose.default.model', mongooseModel),
    'mongoose.Model': taking(true, comparing(dataOf)),
    ...each(
      'mongoose.schema.pre mongoose.schema.post mongoose.schema.index mongoose.schema.virtual',
      ({ self }: Call) => self,
    ),
    'mongoose.schema.plugin': ({ tracer, self, args }) => {
      noteWriting(tracer, Shape.in(self), args[0])
      return self
    },
    'mongoose.schema.set': ({ tracer, self, args }) => {
      if (plainTextOf(args[0]) === 'toJSON') noteWriting(tracer, Shape.in(self), args[1])
      return self
    },
    'mongoose.schema.methods.toJSON=': ({ tracer, self, args }) => {
      const methods = oneOf(self)
      noteWriting(tracer, Shape.in(methods.is === 'outside' ? methods.self : undefined), args[0])
      return unknown
    },
    ...methodsOf(['any'], steps),
    // `user.get({ plain: true })`, `user.get('name')`
    'shaped.get': ({ tracer, self = unknown, args: [name], module }) => {
      const said = plainTextOf(name)
      return said === undefined ? self : tracer.member(self, said, module)
    },
    ...methodsOf(
      ['typeorm.Repository', 'typeorm.EntityRepository', 'mongoose.Model'],
      keeping((call) => {
        const typed = bareEntity(call)
        return typed.is === 'unknown' ? dataOf(call) : typed
      }),
    ),
    ...each('typeorm.getRepository typeorm.DataSource().getRepository typeorm.DataSource.getRepository', (({
      args,
    }) => outside('typeorm.Repository', { data: args[0] })) as Native),
  },
}
