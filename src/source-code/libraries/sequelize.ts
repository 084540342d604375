/*
 * Turns Sequelize model definitions and the queries on them into JSON schemas of the rows that a
 * program handles. `define` and `Model.init` read columns and options into a Table, held in the
 * value that `define` returns or, for classes, in the map that `tables` keeps by class code.
 * Associations then add to these tables in place, so they must have been followed before a query
 * can include what they relate. A finder starts from the table's schema, narrows it to the
 * attributes asked for, drops what `toJSON` removes and nests the included tables. Decorated
 * classes without a table take another way, through `derived` and `rowAsked`. Where a query can't
 * be read in full, its row is marked incomplete instead of being guessed.
 */
import { type JsonObject, listOf, recordOf } from '../../base/record'
import { pluralOf } from '../frameworks/plural'
import { notNull } from '../program/filled'
import type { Call, Derived, Knowledge, Native, Tracing } from '../program/natives'
import { methodsOf } from '../program/natives'
import { once } from '../program/once'
import {
  instanceOf,
  isFalse,
  isTrue,
  itemsOf,
  type Located,
  list,
  membersOf,
  object,
  oneOf,
  outside,
  plainTextOf,
  type Row,
  shaped,
  text,
  unknown,
  type Value,
} from '../program/values'
import { anything, boolean, each, format, integer, isAnything, number, string } from '../types/basics'
import { orNull } from '../types/combined'
import { sentFor, withSent } from '../types/given'
import { isRelation } from '../types/javascript'
import { isEmpty } from '../types/left-open'
import { schemasOf } from '../types/schemas'
import { entityOfType, holdsPart, keeping, namesTakenOut } from './script-stores'

// Models of Sequelize: their columns, and what else of the database a query asks for.

interface Relation {
  /**
   * This is the table object itself and not its name, so that columns which later associations add
   * to its schema are seen from here too.
   */
  to: Table
  /**
   * Decides between an array of rows and a single row, which may be null, when a query includes
   * the relation.
   */
  isMany: boolean
  /** A row of a third table comes with each: undefined where nothing says what it has. */
  joined?: { by: Table | undefined }
}

interface Table {
  name: string
  /**
   * Its `required` names the columns that must be given for a new row. Finders and `created` each
   * put a list of their own in its place. `relates` replaces the whole object to add a foreign
   * key, so read it from the table when it is needed.
   */
  schema: JsonObject
  /** By the name under which a row has them. */
  relations: Map<string, Relation>
  /** The columns that a query gets unless it says otherwise: `defaultScope: { attributes: { exclude: ['password'] } }` */
  usual?: Value | undefined
  /**
   * Kept unread until `scope` is called with a name; only the `attributes` of that scope are used.
   */
  scopes?: Value | undefined
  /** Functions that rows have: `User.prototype.toJSON = function () { … }` */
  methods: Located<'object'>
}

/**
 * The keys are compared with the last word of a type's path. A kind that isn't listed gets an
 * empty schema, which says nothing of the value.
 */
const kinds: Record<string, JsonObject> = {
  ...each('STRING TEXT CHAR CITEXT TIME', string),
  ...each('INTEGER SMALLINT TINYINT MEDIUMINT', integer),
  ...each('FLOAT DOUBLE REAL NUMBER', number),
  // Most databases hand these over as texts, so that no digit is lost.
  BIGINT: withSent(string, integer),
  DECIMAL: withSent(string, number),
  BOOLEAN: boolean,
  DATE: format('date-time'),
  DATEONLY: format('date'),
  ...each('UUID UUIDV4', format('uuid')),
  ...each('JSON JSONB', anything),
}

/** `DataTypes.ENUM('new', 'old')`, `DataTypes.ARRAY(DataTypes.STRING)` */
function schemaOfKind(value: Value, isExact = true): JsonObject {
  const type = oneOf(value)
  if (type.is !== 'outside') return {}
  // `sequelize.DataTypes.STRING()` and `DataTypes.STRING` both come down to `STRING`: the call's
  // parentheses go first, then all before the last dot.
  const kind = type.path.replace(/\(\)$/, '').split('.').at(-1)!
  const args = type.args ?? []
  if (kind === 'ENUM') {
    // The names may come as one list, `ENUM(['new', 'old'])`, or one by one, `ENUM('new', 'old')`.
    // A single argument without items is itself the only name.
    const names = (args.length === 1 && itemsOf(args[0]).length > 0 ? itemsOf(args[0]) : args).map(
      plainTextOf,
    )
    // One name that can't be read makes the list incomplete, and an `enum` without it would rule
    // out a valid value. The column is then any text.
    return names.length > 0 && !names.includes(undefined) ? { ...string, enum: names } : string
  }
  if (kind === 'ARRAY') return { type: 'array', items: schemaOfKind(args[0] ?? unknown) }
  if (kind === 'VIRTUAL') return schemaOfKind(args[0] ?? unknown)
  // Without exact types, `sentFor` picks the form of BIGINT and DECIMAL that `withSent` keeps
  // beside the text.
  return { ...(isExact ? kinds[kind] : sentFor(kinds[kind] ?? {})) }
}

/** SQLite has numbers alone. */
const hasExact = (database: Value | undefined): boolean => {
  const one = oneOf(database)
  // A database that isn't a known outside value has no arguments to look at, so it counts as one
  // with exact types.
  const said = one.is === 'outside' ? (one.args ?? []) : []
  // Covers a connection text such as `sqlite::memory:` as well as `{ dialect: 'sqlite' }` among
  // the arguments.
  return !said.some((arg) =>
    /^sqlite/.test(plainTextOf(arg) ?? plainTextOf(membersOf(arg).get('dialect')) ?? ''),
  )
}

/** `{ createdAt: 'created_at' }`, `{ timestamps: false }`, `{ paranoid: true }` */
function timesOf(options: readonly ReadonlyMap<string, Value>[]): JsonObject {
  // The first options that have the name win, so callers must put those of the table before those
  // of the whole database.
  const said = (name: string) => options.map((one) => one.get(name)).find(Boolean)
  // Without timestamps there is no `deletedAt` either, even if `paranoid` is set.
  if (isFalse(said('timestamps'))) return {}
  const names = ['createdAt', 'updatedAt'].flatMap((usual) => {
    const own = said(usual)
    if (isFalse(own)) return []
    // `{ createdAt: 'created_at', updatedAt: false }` leaves `created_at` alone; a setting that is
    // neither false nor a readable text keeps the usual name.
    return plainTextOf(own) ?? usual
  })
  // The column exists only for paranoid tables, and it may be null because a row that isn't
  // deleted has no such time.
  const deleted = isTrue(said('paranoid')) ? (plainTextOf(said('deletedAt')) ?? 'deletedAt') : undefined
  return {
    ...Object.fromEntries(names.map((name) => [name, format('date-time')])),
    ...(deleted && { [deleted]: orNull(format('date-time')) }),
  }
}

/**
 * Works for `name: DataTypes.STRING` as well as `name: { type: DataTypes.STRING }`: the short form
 * has no `type` member, so the value itself is read as the type. A getter's source is looked at
 * before the type, since what it parses has little to do with the text that is stored.
 */
function schemaOfColumn(tracer: Tracing, value: Value, isExact: boolean): JsonObject {
  const said = membersOf(value)
  const get = oneOf(said.get('get'))
  const source =
    get.is === 'function'
      ? tracer.program.excerpt(get.scope.module.path, get.code.line, get.code.lastLine)
      : ''
  // `get() { return JSON.parse(this.getDataValue('options')) }`
  const schema = /JSON\.parse/.test(source) ? anything : schemaOfKind(said.get('type') ?? value, isExact)
  const isFilled =
    isFalse(said.get('allowNull')) || said.has('defaultValue') || isTrue(said.get('primaryKey'))
  // An explicit `allowNull: true` outweighs the rest. `{ type: INTEGER, defaultValue: 0 }` gives
  // an integer, but with `allowNull: true` added it gives an integer or null.
  return isFilled && !isTrue(said.get('allowNull')) ? schema : orNull(schema)
}

/** @param options of the table, then of all */
function schemaOf(
  tracer: Tracing,
  columns: Value | undefined,
  options: readonly ReadonlyMap<string, Value>[],
  isExact: boolean,
): JsonObject {
  const all = [...membersOf(columns)]
  const properties = Object.fromEntries(
    all.map(([name, value]) => [name, schemaOfColumn(tracer, value, isExact)]),
  )
  // `fullName: { type: DataTypes.VIRTUAL, get() { return this.name } }`
  for (const [name, value] of all) {
    const get = oneOf(membersOf(value).get('get'))
    // A schema that deliberately allows anything is left alone; only one that says nothing is
    // worth asking the getter for.
    const isOpen = isEmpty(properties[name]) && !isAnything(recordOf(properties[name]))
    if (!isOpen || get.is !== 'function') continue
    // The getter runs with the row as its `this`, so `this.name` finds the column's schema.
    // Getters are followed in the order of the columns, and each result is stored in `properties`
    // at once, where later getters can read it.
    const row = shaped({ type: 'object', properties })
    properties[name] = schemasOf(tracer).ofValue(tracer.call({ ...get, self: row }, [], get.scope.module))
  }
  // A column with a default may be left out of a new row although it can't be null, so it isn't
  // required here.
  const required = all.flatMap(([name, value]) => {
    const said = membersOf(value)
    return isFalse(said.get('allowNull')) && !said.has('defaultValue') ? [name] : []
  })
  const hasKey = all.some(([, one]) => isTrue(membersOf(one).get('primaryKey')))
  // An `id` is added only if no column has that name and none is marked as primary key. The times
  // come last, so they replace declared columns of the same names.
  return {
    type: 'object',
    properties: { ...(!properties.id && !hasKey && { id: integer }), ...properties, ...timesOf(options) },
    ...(required.length > 0 && { required }),
  }
}

/** Tables of classes: `User.init({ … }, { sequelize })`. */
const tables = once((): Map<unknown, Table> => new Map())

/**
 * A class that went through `init` has its full schema in `tables`; any other is tried as a
 * decorated one.
 */
const derived: Derived = (type, own, tracer) =>
  tables(tracer).get(type.code)?.schema ?? withUsual(type, own, tracer)

/** `@Table class User extends Model`: a row has a key, and the times at which it was made and changed. */
const withUsual: Derived = ({ code, module }, own, tracer) => {
  const table = code.marks.find(({ name }) => name === 'Table')
  if (!table) return own
  const options = membersOf(table.args[0] && tracer.evaluate(table.args[0].value, module.scope))
  const hasKey = /"(?:PrimaryKey|primaryKey)"/.test(JSON.stringify(code.fields))
  const key = hasKey ? {} : { id: integer }
  const times = timesOf([options])
  // The key and times are required along with what the class requires itself, and the set removes
  // names that occur in both.
  return {
    ...own,
    properties: { ...key, ...recordOf(own.properties), ...times },
    required: [...new Set([...Object.keys({ ...key, ...times }), ...listOf(own.required)])],
  }
}

/**
 * Finds a class by its code, which works only after `init` was followed, and a defined model by
 * the data that its value carries. Callers take undefined as the sign to fall back on the class
 * itself or on `entityOfType`.
 */
function tableOf(tracer: Tracing, value: Value | undefined): Table | undefined {
  const one = oneOf(value)
  if (one.is === 'type') return tables(tracer).get(one.code)
  return one.is === 'outside' && one.path === defined ? (one.data as Table) : undefined
}
/**
 * Marks the values whose `data` is a Table: `define`, `scope` and `unscoped` make them, and the
 * cast in `tableOf` relies on that. The methods and members of models are registered under the
 * same path.
 */
const defined = 'sequelize.defined'

/** `User.hasMany(Car)` gives users `Cars`, and `User.hasMany(Car, { as: 'cars' })` gives them `cars`. */
const relates =
  (how: 'hasMany' | 'hasOne' | 'belongsTo' | 'belongsToMany'): Native =>
  ({ tracer, self, args: [other, options] }) => {
    // Both tables must be known already. Otherwise nothing is recorded, and a query that includes
    // the relation comes out as incomplete.
    const [from, to] = [tableOf(tracer, self), tableOf(tracer, other)]
    if (!from || !to) return unknown
    const said = membersOf(options)
    const isMany = how.endsWith('Many')
    const name = plainTextOf(said.get('as')) ?? (isMany ? pluralOf(to.name) : to.name)
    if (how === 'belongsToMany') {
      const by = said.get('through')
      // `through` may be a model, `{ model: … }` or just a name. A bare name leads to no table, so
      // `by` stays undefined and the joined row is unknown.
      const joined = { by: tableOf(tracer, membersOf(by).get('model') ?? by) }
      from.relations.set(name, { to, isMany, joined })
      return unknown
    }
    from.relations.set(name, { to, isMany })
    // The key stands in a column of the table that belongs to the other.
    const [holder, held] = how === 'belongsTo' ? [from, to] : [to, from]
    const key = said.get('foreignKey')
    // With no key named, `Car.belongsTo(User, { as: 'owner' })` puts `ownerId` into cars, while
    // `User.hasMany(Car)` puts `UserId` there, after the table that is held.
    const column =
      plainTextOf(key) ??
      plainTextOf(membersOf(key).get('name')) ??
      `${how === 'belongsTo' ? name : held.name}Id`
    const { properties } = holder.schema
    const keyOf = recordOf(recordOf(held.schema.properties).id)
    // A column that the model declares itself is kept as it is. An added one takes the type of the
    // other table's `id`, or integer where that is unknown, and may be null.
    if (!Object.hasOwn(recordOf(properties), column))
      holder.schema = {
        ...holder.schema,
        properties: { ...recordOf(properties), [column]: orNull(isEmpty(keyOf) ? integer : keyOf) },
      }
    return unknown
  }

/**
 * Spread into a schema to say that its properties may be wrong or not all there.
 */
const isUnread = { 'x-discovery-incomplete': ['properties'] }

/** `attributes: ['id', 'name']`, `attributes: { exclude: ['password'] }` */
function withAttributes(schema: JsonObject, asked: Value | undefined): JsonObject {
  if (!asked) return schema
  const properties = recordOf(schema.properties)
  // `['id', [fn, 'total']]` chooses `id` and `total`: a pair gives its second item, the name under
  // which the row has the value.
  const chosen = itemsOf(asked).map((one) => plainTextOf(one) ?? plainTextOf(itemsOf(one)[1]))
  const without = itemsOf(membersOf(asked).get('exclude')).map(plainTextOf)
  // One unreadable name spoils the whole choice, so all columns stay and the row is marked. The
  // same happens when neither a choice nor an exclusion is found.
  if ([...chosen, ...without].includes(undefined) || (chosen.length === 0 && without.length === 0))
    return { ...schema, ...isUnread }
  const names = chosen.length > 0 ? chosen : Object.keys(properties).filter((name) => !without.includes(name))
  // A chosen name that is no column, such as the alias of a computed value, stays in the row with
  // an empty schema. Each name is required, since a query returns what it asked for even if it is
  // null.
  return {
    ...schema,
    properties: Object.fromEntries(names.map((name) => [name!, properties[name!] ?? {}])),
    required: names,
  }
}

/** What the program takes out of a row before it is sent: `User.prototype.toJSON = function () { … }` */
function withoutTaken(tracer: Tracing, { methods }: Table, schema: JsonObject): JsonObject {
  const without = namesTakenOut(tracer, methods.members.get('toJSON'))
  if (without.length === 0) return schema
  const isKept = (name: unknown) => !without.includes(String(name))
  return {
    ...schema,
    properties: Object.fromEntries(
      Object.entries(recordOf(schema.properties)).filter(([name]) => isKept(name)),
    ),
    required: listOf(schema.required).filter(isKept),
  }
}

/** A row as a query gives it: with all of its columns, or those that it names, and rows of other tables. */
function rowOf(tracer: Tracing, table: Table, query: ReadonlyMap<string, Value>, depth = 0): JsonObject {
  // A row that is read has each of its columns, null or not, so all are required here, unlike in
  // the table's own schema.
  const whole = { ...table.schema, required: Object.keys(recordOf(table.schema.properties)) }
  // Attributes in the query replace those of the default scope instead of adding to them. What
  // `toJSON` takes out goes last, so it is gone even if the query named it.
  const own = withoutTaken(tracer, table, withAttributes(whole, query.get('attributes') ?? table.usual))
  const parts = partsAsked(query.get('include'))
  if (parts.length === 0) return own
  const properties = { ...recordOf(own.properties) }
  const required = new Set(own.required as string[])
  // Bounds the nesting: a row at depth 6 that still has includes drops them and is marked
  // incomplete.
  let isRead = depth < 6
  for (const part of isRead ? parts : []) {
    const said = membersOf(part)
    const model = tableOf(tracer, said.get('model') ?? part)
    const named = plainTextOf(said.get('as') ?? said.get('association') ?? part)
    // A name given by `as`, by `association` or as plain text decides alone. Only without one is
    // the first relation to the same table taken.
    const [name, relation] =
      [...table.relations].find(([name, { to }]) => (named ? name === named : to === model)) ?? []
    if (name === undefined || !relation) {
      isRead = false
      // The name is known although the relation isn't, so it appears with an empty schema and
      // isn't required.
      if (named) properties[named] = {}
      continue
    }
    // The include is itself read as a query, so its own `attributes` and `include` shape the
    // nested row.
    const found = rowOf(tracer, relation.to, said, depth + 1)
    const { joined } = relation
    const through = membersOf(said.get('through'))
    // `through: { attributes: [] }`
    const isBare = through.has('attributes') && itemsOf(through.get('attributes')).length === 0
    if (joined && !joined.by && !isBare) isRead = false
    // In a many-to-many relation each row carries the row of the table between, under that table's
    // name, unless the query asks for none of its attributes.
    const row =
      joined?.by && !isBare
        ? {
            ...found,
            properties: {
              ...recordOf(found.properties),
              [joined.by.name]: rowOf(tracer, joined.by, through, depth + 1),
            },
            required: [...listOf(found.required), joined.by.name],
          }
        : found
    // Many rows give a list, which may be empty. A single one may be null, unless `required: true`
    // leaves out rows that have no match.
    properties[name] = relation.isMany
      ? { type: 'array', items: row }
      : isTrue(said.get('required'))
        ? row
        : orNull(row)
    // The property is there even when no related row was found; it then holds null or an empty
    // list.
    required.add(name)
  }
  return { ...own, properties, required: [...required], ...(!isRead && isUnread) }
}

/**
 * Lets `include: Order` and `include: [Order]` be handled alike.
 */
const partsAsked = (asked: Value | undefined): readonly Value[] =>
  itemsOf(asked).length > 0 ? itemsOf(asked) : asked ? [asked] : []

/**
 * What is asked for of a class whose columns are decorated: `User.findAll({ attributes: ['id'], include: [Order] })`. Undefined
 * where the code doesn't tell.
 */
function rowAsked({ code }: Located<'type'>, query: ReadonlyMap<string, Value>): Row | undefined {
  const related = new Map<string, Row>()
  for (const part of partsAsked(query.get('include'))) {
    const said = membersOf(part)
    const model = oneOf(said.get('model') ?? part)
    const named = plainTextOf(said.get('as') ?? said.get('association') ?? part)
    if (model.is !== 'type') return undefined
    // The field must carry a relation decorator. Without a name, it is the first whose type
    // mentions the class, found as a quoted name in the type's text.
    const field = code.fields.find(
      ({ name, type, marks }) =>
        marks.some((mark) => isRelation.test(mark.name)) &&
        (named ? name === named : JSON.stringify(type).includes(`"${model.code.name}"`)),
    )
    const row = field && rowAsked(model, said)
    // One include that can't be matched makes the whole answer undefined, and `found` then marks
    // the row as incomplete.
    if (!row) return undefined
    related.set(field.name, row)
  }
  const chosen = query.get('attributes')
  if (!chosen) return { related }
  const columns = itemsOf(chosen)
    .map(plainTextOf)
    .filter((name) => name !== undefined)
  // A pair such as `[fn, 'total']` isn't plain text and is filtered out, so the counts differ and
  // the choice isn't trusted.
  const isRead = columns.length > 0 && columns.length === itemsOf(chosen).length
  return isRead ? { columns: new Set(columns), related } : undefined
}

/** What a query finds. */
const found =
  (mayBeNone: boolean) =>
  (call: Call): Value => {
    const table = tableOf(call.tracer, call.self)
    // Takes the last argument that has members, so `findByPk(id, { include })` finds its options
    // in second place and `findAll({ … })` in first.
    const query = membersOf(call.args.findLast((one) => membersOf(one).size > 0))
    if (!table) {
      const type = oneOf(call.self)
      if (type.is !== 'type') return entityOfType(call)
      const row = rowAsked(type, query)
      if (row) return { ...instanceOf(type), row }
      const schemas = schemasOf(call.tracer)
      return shaped({ ...schemas.resolved(schemas.ofValue(instanceOf(type))), ...isUnread })
    }
    const row = rowOf(call.tracer, table, query)
    // Null is added only if the finder may give none, some argument passes `holdsPart`, and
    // `rejectOnEmpty` isn't set.
    const isSure = isTrue(query.get('rejectOnEmpty')) || !call.args.some((one) => holdsPart(one))
    return { is: 'shaped', schema: mayBeNone && !isSure ? orNull(row) : row, isTyped: true }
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
  // Looks for `"null"` anywhere in a column's schema. Of an integer `id` and a `nick` that may be
  // null, only `id` is required.
  const required = Object.entries(recordOf(schema.properties)).flatMap(([name, one]) =>
    /"null"/.test(JSON.stringify(one)) ? [] : [name],
  )
  return { is: 'shaped', schema: { ...schema, required }, isTyped: true }
}

const finders = 'findByPk findOne findAll findAndCountAll'.split(' ')

/**
 * Its entries answer with the plain stored row. They also serve `telling`, which runs them and
 * ignores that answer.
 */
const storing = keeping(given)
/**
 * For a row that was already found, the kept thing is the row itself, so its schema survives the
 * update with whatever the query had included.
 */
const changing = keeping(({ self = unknown }) => notNull(self)).update!
/** What comes with the request is told by the columns that keep it, whatever the answer is. */
const telling =
  (name: string, answer: Native): Native =>
  (call) => {
    // Run for its effect on the input alone. The name must be one that `keeping` provides.
    storing[name]!(call)
    return answer(call)
  }

/** Without what is only there at times: `if (query.town) where.town = query.town` */
function surelyIn(value: Value | undefined): ReadonlyMap<string, Value> {
  const one = oneOf(value)
  const { optional } = one.is === 'object' ? one : {}
  // For a `where` that was filled under a condition, such a member would wrongly make its input
  // required.
  return new Map([...membersOf(one)].filter(([name]) => !optional?.has(name)))
}

/** `where: { id: undefined }` is an error: what stands there is always sent. */
const asking =
  (answer: Native): Native =>
  (call) => {
    const all = call.args.flatMap((one) => [...surelyIn(surelyIn(one).get('where')).values()])
    // Inside a branch the query may not run at all, so nothing is concluded there. Elsewhere
    // `findOne({ where: { id } })` makes `id` required if it is a part of the input, but `??=`
    // keeps an answer that was already set.
    for (const one of call.tracer.branches === 0 ? all : [])
      if (one.is === 'input' && one.input.isPart) one.input.required ??= true
    return answer(call)
  }

/**
 * Starts from the stored methods and then overrides them, so the order of the spreads matters: a
 * name that isn't repeated below keeps the plain answer. Each finder passes its own name to
 * `keeping`, since `found` describes just one row.
 */
const queries: Record<string, Native> = {
  ...storing,
  ...Object.fromEntries(finders.map((name) => [name, asking(keeping(found(/One|Pk/.test(name)))[name]!)])),
  create: telling('create', created),
  ...each(
    'findOrCreate findOrBuild upsert',
    asking(telling('create', (call) => list([created(call), shaped(boolean)]))),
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
  hasMany: relates('hasMany'),
  hasOne: relates('hasOne'),
  belongsTo: relates('belongsTo'),
  belongsToMany: relates('belongsToMany'),
  // `User.scope('withPassword').findAll()`
  scope: ({ tracer, self, args: [name] }) => {
    const table = tableOf(tracer, self)
    const said = table && membersOf(membersOf(table.scopes).get(plainTextOf(name) ?? ''))
    // The copy leaves the model with its default scope. A scope without readable attributes sets
    // `usual` to undefined, which brings all columns back.
    return table && outside(defined, { data: { ...table, usual: said?.get('attributes') } satisfies Table })
  },
  unscoped: ({ tracer, self }) => {
    const table = tableOf(tracer, self)
    return table && outside(defined, { data: { ...table, usual: undefined } satisfies Table })
  },
}

/**
 * Used by both `define` and `init`, so that models of either kind start with no relations and with
 * an empty prototype to which methods can be added.
 */
const tableWith = (name: string, schema: JsonObject, options: ReadonlyMap<string, Value>): Table => ({
  name,
  schema,
  relations: new Map(),
  usual: membersOf(options.get('defaultScope')).get('attributes'),
  scopes: options.get('scopes'),
  methods: object([]),
})

const define: Native = ({ tracer, args, self }) => {
  const made = oneOf(self)
  // Options for all tables stand in the last argument of the database: `new Sequelize(url, {
  // define: { timestamps: false } })`.
  const settings = made.is === 'outside' ? membersOf(made.args?.at(-1)).get('define') : undefined
  const options = [membersOf(args[2]), membersOf(settings)]
  const schema = schemaOf(tracer, args[1], options, hasExact(self))
  // A name that can't be read becomes an empty text, which the `name` member below turns into
  // undefined. Scopes are taken from the model's own options alone.
  return outside(defined, { data: tableWith(plainTextOf(args[0]) ?? '', schema, membersOf(args[2])) })
}

export const sequelize: Knowledge = {
  derived: { ...each('sequelize.Model sequelize-typescript.Model', derived) },
  members: {
    // Hands out the very object that the table holds, so a `toJSON` assigned to the prototype is
    // found by `withoutTaken`.
    [`${defined}.prototype`]: (model) => (oneOf(model) as { data: Table }).data.methods,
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
      // The file is expected to give a function of the database and the types; what that returns,
      // usually a defined model, is the result of the import.
      return tracer.call(file, [self ?? unknown, outside('sequelize.DataTypes')], module)
    }) as Native),
    ...methodsOf([defined, 'sequelize.Model', 'sequelize-typescript.Model'], queries),
    // `found.update({ name })` gives the same row.
    'shaped.update': changing,
    ...each('shaped.increment shaped.decrement', ({ self }: Call) => self),
    'sequelize.Model.init': ({ self, args, tracer }) => {
      const one = oneOf(self)
      if (one.is !== 'type') return self
      const name = plainTextOf(membersOf(args[1]).get('modelName')) ?? one.code.name
      const options = membersOf(args[1])
      const schema = schemaOf(tracer, args[0], [options], hasExact(options.get('sequelize')))
      // From here on `tableOf` and `derived` find the class. Keying by its code rather than its
      // name keeps two classes of the same name apart.
      tables(tracer).set(one.code, tableWith(name, schema, options))
      return self
    },
  },
}
