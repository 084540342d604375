import { type JsonObject, recordOf } from '../../base/record'
import { pluralOf } from '../frameworks/plural'
import type { Call, Derived, Knowledge, Native, Tracing } from '../program/natives'
import { methodsOf } from '../program/natives'
import { once } from '../program/once'
import {
  isFalse,
  isTrue,
  itemsOf,
  list,
  membersOf,
  oneOf,
  outside,
  plainTextOf,
  shaped,
  text,
  unknown,
  type Value,
} from '../program/values'
import { anything, boolean, each, format, integer, number, string } from '../types/basics'
import { orNull } from '../types/schemas'
import { entityOfType, keeping } from './script-stores'

// Models of Sequelize: their columns, and what else of the database a query asks for.

interface Relation {
  to: Table
  isMany: boolean
}

interface Table {
  name: string
  schema: JsonObject
  /** By the name under which a row has them. */
  relations: Map<string, Relation>
}

const kinds: Record<string, JsonObject> = {
  ...each('STRING TEXT CHAR CITEXT TIME', string),
  ...each('INTEGER BIGINT SMALLINT TINYINT MEDIUMINT', integer),
  ...each('FLOAT DOUBLE REAL DECIMAL NUMBER', number),
  BOOLEAN: boolean,
  DATE: format('date-time'),
  DATEONLY: format('date'),
  ...each('UUID UUIDV4', format('uuid')),
  ...each('JSON JSONB', anything),
}

/** `DataTypes.ENUM('new', 'old')`, `DataTypes.ARRAY(DataTypes.STRING)` */
function schemaOfKind(value: Value): JsonObject {
  const type = oneOf(value)
  if (type.is !== 'outside') return {}
  const kind = type.path.replace(/\(\)$/, '').split('.').at(-1)!
  const args = type.args ?? []
  if (kind === 'ENUM') {
    const names = (args.length === 1 && itemsOf(args[0]).length > 0 ? itemsOf(args[0]) : args).map(
      plainTextOf,
    )
    return names.length > 0 && !names.includes(undefined) ? { ...string, enum: names } : string
  }
  if (kind === 'ARRAY') return { type: 'array', items: schemaOfKind(args[0] ?? unknown) }
  if (kind === 'VIRTUAL') return schemaOfKind(args[0] ?? unknown)
  return { ...kinds[kind] }
}

/** `{ createdAt: 'created_at' }`, `{ timestamps: false }` */
function timesOf(options: readonly ReadonlyMap<string, Value>[]): JsonObject {
  const said = (name: string) => options.map((one) => one.get(name)).find(Boolean)
  if (isFalse(said('timestamps'))) return {}
  const names = ['createdAt', 'updatedAt'].flatMap((usual) => {
    const own = said(usual)
    if (isFalse(own)) return []
    return plainTextOf(own) ?? usual
  })
  return Object.fromEntries(names.map((name) => [name, format('date-time')]))
}

function schemaOfColumn(tracer: Tracing, value: Value): JsonObject {
  const said = membersOf(value)
  const get = oneOf(said.get('get'))
  const source =
    get.is === 'function'
      ? tracer.program.excerpt(get.scope.module.path, get.code.line, get.code.lastLine)
      : ''
  // `get() { return JSON.parse(this.getDataValue('options')) }`
  const schema = /JSON\.parse/.test(source) ? anything : schemaOfKind(said.get('type') ?? value)
  const isFilled =
    isFalse(said.get('allowNull')) || said.has('defaultValue') || isTrue(said.get('primaryKey'))
  return isFilled && !isTrue(said.get('allowNull')) ? schema : orNull(schema)
}

/** @param options of the table, then of all */
function schemaOf(
  tracer: Tracing,
  columns: Value | undefined,
  options: readonly ReadonlyMap<string, Value>[],
): JsonObject {
  const all = [...membersOf(columns)]
  const properties = Object.fromEntries(all.map(([name, value]) => [name, schemaOfColumn(tracer, value)]))
  const required = all.flatMap(([name, value]) => {
    const said = membersOf(value)
    return isFalse(said.get('allowNull')) && !said.has('defaultValue') ? [name] : []
  })
  const hasKey = all.some(([, one]) => isTrue(membersOf(one).get('primaryKey')))
  return {
    type: 'object',
    properties: { ...(!properties.id && !hasKey && { id: integer }), ...properties, ...timesOf(options) },
    ...(required.length > 0 && { required }),
  }
}

/** Tables of classes: `User.init({ … }, { sequelize })`. */
const tables = once((): Map<unknown, Table> => new Map())

const derived: Derived = ({ code }, own, tracer) => tables(tracer).get(code)?.schema ?? own

function tableOf(tracer: Tracing, value: Value | undefined): Table | undefined {
  const one = oneOf(value)
  if (one.is === 'type') return tables(tracer).get(one.code)
  return one.is === 'outside' && one.path === defined ? (one.data as Table) : undefined
}
const defined = 'sequelize.defined'

/** `User.hasMany(Car)` gives users `Cars`, and `User.hasMany(Car, { as: 'cars' })` gives them `cars`. */
const relates =
  (isMany: boolean): Native =>
  ({ tracer, self, args: [other, options] }) => {
    const [from, to] = [tableOf(tracer, self), tableOf(tracer, other)]
    const name = plainTextOf(membersOf(options).get('as')) ?? (to && (isMany ? pluralOf(to.name) : to.name))
    if (from && to && name) from.relations.set(name, { to, isMany })
    return unknown
  }

const isUnread = { 'x-discovery-incomplete': ['properties'] }

/** `attributes: ['id', 'name']`, `attributes: { exclude: ['password'] }` */
function withAttributes(schema: JsonObject, asked: Value | undefined): JsonObject {
  if (!asked) return schema
  const properties = recordOf(schema.properties)
  const chosen = itemsOf(asked).map((one) => plainTextOf(one) ?? plainTextOf(itemsOf(one)[1]))
  const without = itemsOf(membersOf(asked).get('exclude')).map(plainTextOf)
  if ([...chosen, ...without].includes(undefined) || (chosen.length === 0 && without.length === 0))
    return { ...schema, ...isUnread }
  const names = chosen.length > 0 ? chosen : Object.keys(properties).filter((name) => !without.includes(name))
  return {
    ...schema,
    properties: Object.fromEntries(names.map((name) => [name!, properties[name!] ?? {}])),
    required: names,
  }
}

/** A row as a query gives it: with all of its columns, or those that it names, and rows of other tables. */
function rowOf(tracer: Tracing, table: Table, query: ReadonlyMap<string, Value>, depth = 0): JsonObject {
  const whole = { ...table.schema, required: Object.keys(recordOf(table.schema.properties)) }
  const own = withAttributes(whole, query.get('attributes'))
  const asked = query.get('include')
  const parts = itemsOf(asked).length > 0 ? itemsOf(asked) : asked ? [asked] : []
  if (parts.length === 0) return own
  const properties = { ...recordOf(own.properties) }
  const required = new Set(own.required as string[])
  let isRead = depth < 6
  for (const part of isRead ? parts : []) {
    const said = membersOf(part)
    const model = tableOf(tracer, said.get('model') ?? part)
    const named = plainTextOf(said.get('as') ?? said.get('association') ?? part)
    const [name, relation] =
      [...table.relations].find(([name, { to }]) => (named ? name === named : to === model)) ?? []
    if (name === undefined || !relation) {
      isRead = false
      if (named) properties[named] = {}
      continue
    }
    const row = rowOf(tracer, relation.to, said, depth + 1)
    properties[name] = relation.isMany
      ? { type: 'array', items: row }
      : isTrue(said.get('required'))
        ? row
        : orNull(row)
    required.add(name)
  }
  return { ...own, properties, required: [...required], ...(!isRead && isUnread) }
}

/** What a query finds. */
const found = (call: Call): Value => {
  const table = tableOf(call.tracer, call.self)
  if (!table) return entityOfType(call)
  const query = membersOf(call.args.findLast((one) => membersOf(one).size > 0))
  return { is: 'shaped', schema: rowOf(call.tracer, table, query), isTyped: true }
}

/** What a table keeps. */
const kept = ({ tracer, self }: Call): JsonObject | undefined => tableOf(tracer, self)?.schema

const given = (call: Call): Value => {
  const schema = kept(call)
  return schema ? { is: 'shaped', schema, isTyped: true } : entityOfType(call)
}

/** A new row has its key, and all that can't be missing; the rest only if it was given. */
function created(call: Call): Value {
  const schema = kept(call)
  if (!schema) return entityOfType(call)
  const required = Object.entries(recordOf(schema.properties)).flatMap(([name, one]) =>
    /"null"/.test(JSON.stringify(one)) ? [] : [name],
  )
  return { is: 'shaped', schema: { ...schema, required }, isTyped: true }
}

const finders = 'findByPk findOne findAll findAndCountAll'.split(' ')

const storing = keeping(given)
/** What comes with the request is told by the columns that keep it, whatever the answer is. */
const telling =
  (name: string, answer: Native): Native =>
  (call) => {
    storing[name]!(call)
    return answer(call)
  }

/** `where: { id: undefined }` is an error: what stands there is always sent. */
const asking =
  (answer: Native): Native =>
  (call) => {
    const all = call.args.flatMap((one) => [...membersOf(membersOf(one).get('where')).values()])
    for (const one of call.tracer.isCertain ? all : [])
      if (one.is === 'input' && one.input.isPart) one.input.required ??= true
    return answer(call)
  }

const queries: Record<string, Native> = {
  ...storing,
  ...Object.fromEntries(
    Object.entries(keeping(found)).flatMap(([name, answer]) =>
      finders.includes(name) ? [[name, asking(answer)]] : [],
    ),
  ),
  create: telling('create', created),
  ...each(
    'findOrCreate upsert',
    telling('create', (call) => list([created(call), shaped(boolean)])),
  ),
  // `user.update({ name })` gives that user.
  update: asking(
    telling('update', ({ self = unknown }) =>
      oneOf(self).is === 'instance' ? self : list([shaped(integer)]),
    ),
  ),
  ...each(
    'destroy restore',
    asking(() => shaped(integer)),
  ),
  ...each('max min sum', () => shaped(number)),
  ...each('hasMany belongsToMany', relates(true)),
  ...each('hasOne belongsTo', relates(false)),
}

const define: Native = ({ tracer, args, self }) => {
  const made = oneOf(self)
  const settings = made.is === 'outside' ? membersOf(made.args?.at(-1)).get('define') : undefined
  const options = [membersOf(args[2]), membersOf(settings)]
  const schema = schemaOf(tracer, args[1], options)
  const table: Table = { name: plainTextOf(args[0]) ?? '', schema, relations: new Map() }
  return outside(defined, { data: table })
}

export const sequelize: Knowledge = {
  derived: { ...each('sequelize.Model sequelize-typescript.Model', derived) },
  members: {
    // `db[model.name] = model`
    [`${defined}.name`]: (model) => {
      const { name } = (oneOf(model) as { data: Table }).data
      return name ? text(name) : undefined
    },
  },
  calls: {
    ...each('sequelize.Sequelize().define sequelize().define', define),
    // `sequelize.import('./user')` calls what that file gives with itself and the types of columns.
    ...each('sequelize.Sequelize().import sequelize().import', (({ tracer, self, args, module }) => {
      const file = tracer.call(outside('require'), args.slice(0, 1), module)
      return tracer.call(file, [self ?? unknown, outside('sequelize.DataTypes')], module)
    }) as Native),
    ...methodsOf([defined, 'sequelize.Model', 'sequelize-typescript.Model'], queries),
    // `found.update({ name })` gives the same row.
    ...each('shaped.update shaped.increment shaped.decrement', ({ self }: Call) => self),
    'sequelize.Model.init': ({ self, args, tracer }) => {
      const one = oneOf(self)
      if (one.is !== 'type') return self
      const name = plainTextOf(membersOf(args[1]).get('modelName')) ?? one.code.name
      const schema = schemaOf(tracer, args[0], [membersOf(args[1])])
      tables(tracer).set(one.code, { name, schema, relations: new Map() })
      return self
    },
  },
}
