/*
 * Follows programs that use Drizzle, so that the shapes of requests and answers can be read off
 * their tables. Table definitions become `Table` values that hold `Column`s, and builder steps
 * turn one column into another. Queries carry rows of those tables through selections and joins,
 * while comparisons and writes pass a column's type back to the request value that meets it. Weak
 * maps remember how a list of rows came about, and relations and the modules that define tables
 * are kept for each tracer. Steps build on what earlier ones returned, as `from` needs the fields
 * that `select` put into its data.
 */
import { type JsonObject, recordOf } from '../../base/record'
import {
  type Call,
  type Knowledge,
  methodsOf,
  type Native,
  type Property,
  type Tracing,
} from '../program/natives'
import { once } from '../program/once'
import { objectShape, Shape, shapeValue, withFields } from '../program/shape'
import {
  isFalse,
  isTrue,
  itemsOf,
  list,
  type Module,
  membersOf,
  object,
  oneOf,
  outside,
  plainTextOf,
  shaped,
  text,
  unknown,
  type Value,
  wholesIn,
} from '../program/values'
import { anything, boolean, each, format, integer, number, string } from '../types/basics'
import { orNull } from '../types/combined'
import { schemasOf } from '../types/schemas'
import { checkerValue } from './checker-steps'
import { takeIn } from './script-stores'

// Drizzle: a program says its tables in its own code, and puts its questions together from their columns.

class Column extends Shape {
  /**
   * `base` stays without null while the inherited schema has it: a nullable text is read as string
   * or null, yet a request value compared with it is typed as a plain string. A column is nullable
   * and has no default until a step says otherwise, as in SQL.
   */
  constructor(
    readonly base: JsonObject,
    readonly isNullable = true,
    /** It may be left out of a new row. */
    readonly hasDefault = false,
  ) {
    super(isNullable ? orNull(base) : base)
  }
}

/**
 * The columns keep their identity, by which `selected` later tells whose column a field is. The
 * inherited schema is that of a row as it is read.
 */
class Table extends Shape {
  constructor(
    readonly name: string,
    readonly columns: ReadonlyMap<string, Column>,
  ) {
    super(rowOf(columns))
  }
}

/**
 * Nullable columns are required too, as a row that is read has the key with null in it. What may
 * be left out of a new row is up to `newRowOf`.
 */
const rowOf = (columns: ReadonlyMap<string, Shape>): JsonObject => ({
  type: 'object',
  properties: Object.fromEntries([...columns].map(([name, { schema }]) => [name, schema])),
  required: [...columns.keys()],
})

const column = 'drizzle.column'
const table = 'drizzle.table'
const choice = 'drizzle.enum'
const change = 'drizzle.change'
const store = 'drizzle.store'

const columnValue = (made: Column): Value => shapeValue(column, made)
/**
 * Shapes of other kinds may turn up here, so the class is checked and not just whether there is a
 * shape.
 */
const columnIn = (value: Value | undefined): Column | undefined => {
  const shape = Shape.in(value)
  return shape instanceof Column ? shape : undefined
}
const tableIn = (value: Value | undefined): Table | undefined => {
  const shape = Shape.in(value)
  return shape instanceof Table ? shape : undefined
}

// ---- Columns

const kinds: Record<string, JsonObject> = {
  ...each('text varchar char citext inet cidr macaddr interval time tinytext mediumtext longtext', string),
  // These are written as texts, so that no digit is lost.
  ...each('numeric decimal', string),
  ...each('integer int smallint mediumint tinyint serial smallserial bigserial bigint', integer),
  ...each('real doublePrecision double float', number),
  boolean,
  ...each('timestamp datetime', format('date-time')),
  date: format('date'),
  uuid: format('uuid'),
  ...each('json jsonb', anything),
  ...each('blob bytea binary varbinary', format('byte')),
  year: integer,
}

/** `integer('created', { mode: 'timestamp' })`, `text('role', { enum: ['admin', 'guest'] })` */
function kindOf(name: string, { args }: Call): JsonObject {
  // The options may stand first or second, as in `text({ enum: ['a'] })` without a column name, so
  // the first object among the arguments is taken.
  const said = membersOf(args.find((one) => oneOf(one).is === 'object'))
  const mode = plainTextOf(said.get('mode'))
  const choices = itemsOf(oneOf(said.get('enum'))).map(plainTextOf)
  // One choice that can't be read as plain text spoils the list, since an enum that lacks a value
  // would refuse what the column takes.
  if (choices.length > 0 && !choices.includes(undefined)) return { type: 'string', enum: choices }
  if (mode === 'boolean') return boolean
  if (mode === 'json') return anything
  // A date handed out as text keeps its format; other kinds become plain strings.
  if (mode === 'string') return /^(?:date|timestamp|datetime)$/.test(name) ? kinds[name]! : string
  if (mode === 'number') return name === 'bigint' ? integer : number
  // The prefix covers both `timestamp` and `timestamp_ms`. Any other mode, or none, leaves the
  // kind that belongs to the builder's name.
  return mode?.startsWith('timestamp') ? format('date-time') : kinds[name]!
}

const cores = ['pg', 'mysql', 'sqlite', 'singlestore'].map((name) => `drizzle-orm/${name}-core`)

const changed =
  (make: (one: Column, call: Call) => Column): Native =>
  (call) => {
    // A step makes a new column and leaves the old one as it was, since a program may build
    // several from one start. On anything else the chain goes on with the same value.
    const one = columnIn(call.self)
    return one ? columnValue(make(one, call)) : call.self
  }

/**
 * Each step has to carry over the flags that it doesn't set, or the order of calls would matter:
 * `.default('x').notNull()` and `.notNull().default('x')` both end as not nullable with a default.
 * An identity sets both flags at once.
 */
const columnSteps: Record<string, Native> = {
  ...each(
    'notNull primaryKey',
    changed(({ base, hasDefault }) => new Column(base, false, hasDefault)),
  ),
  ...each(
    'generatedAlwaysAsIdentity generatedByDefaultAsIdentity autoincrement',
    changed(({ base }) => new Column(base, false, true)),
  ),
  array: changed(
    ({ base, isNullable, hasDefault }) => new Column({ type: 'array', items: base }, isNullable, hasDefault),
  ),
  $type: changed((one, { types, tracer }) =>
    types[0] ? new Column(schemasOf(tracer).ofType(types[0]), one.isNullable, one.hasDefault) : one,
  ),
  ...each(
    'default defaultNow defaultRandom $default $defaultFn $onUpdate $onUpdateFn onUpdateNow generatedAlwaysAs',
    changed(({ base, isNullable }) => new Column(base, isNullable, true)),
  ),
  ...each('references unique', ({ self }: Call) => self),
}

// ---- Tables

/** The files that say tables. */
const homes = once((): Set<Module> => new Set())

const makeTable: Native = ({ args: [name, columns], tracer, module }) => {
  // The module is noted because `drizzle.queries.*` searches these by name when the schema of a
  // store doesn't lead to a table.
  homes(tracer).add(module)
  // `pgTable('users', (t) => ({ id: t.uuid() }))`
  const said = columns?.is === 'function' ? tracer.call(columns, [outside(cores[0]!)], module) : columns
  // What isn't recognised as a column is dropped from the row. Keys are the program's property
  // names: `createdAt: timestamp('created_at')` is known as `createdAt`.
  const known = [...membersOf(said)].flatMap(([key, value]) => {
    const one = columnIn(value)
    return one ? [[key, one] as const] : []
  })
  return shapeValue(table, new Table(plainTextOf(name) ?? '', new Map(known)))
}

/** What a row may be made of: `createInsertSchema(users, { name: (schema) => schema.min(1) })`. */
const describing =
  (isNew: boolean): Native =>
  ({ args: [of, more], tracer, module }) => {
    const known = tableIn(of)
    if (!known) return unknown
    const fields = new Map<string, Value>()
    for (const [name, one] of known.columns) {
      // For a new row, a nullable column or one with a default may be left out: with a defaulted
      // `id` and a `name` that is not null, only `name` has to be given.
      const own = checkerValue(new Shape(one.schema, isNew && (one.isNullable || one.hasDefault)))
      const said = membersOf(more).get(name)
      // A function gets the column's own checker to refine it; any other value replaces that
      // checker.
      fields.set(name, said?.is === 'function' ? tracer.call(said, [own], module) : (said ?? own))
    }
    return checkerValue(new Shape(objectShape(fields)))
  }

interface Relation {
  to: Table
  isMany: boolean
  /** A column that is always filled leads there. */
  isThere: boolean
}
const relations = once((): Map<Table, ReadonlyMap<string, Relation>> => new Map())

/** `relations(users, ({ many }) => ({ posts: many(posts) }))` */
const noteRelations: Native = ({ args: [of, says], tracer, module }) => {
  const from = tableIn(of)
  const helpers = object(['one', 'many'].map((name) => [name, outside(`drizzle.${name}`)]))
  const said = says && membersOf(tracer.call(says, [helpers], module))
  const known = [...(said ?? [])].flatMap(([name, value]) => {
    const one = oneOf(value)
    const to = one.is === 'outside' ? tableIn(one.args?.[0]) : undefined
    if (!to || one.is !== 'outside') return []
    const by = itemsOf(membersOf(one.args?.[1]).get('fields')).map(columnIn)
    // `every` is true of an empty list, so the length is asked first. `one(users, { fields:
    // [posts.authorId] })` is certain to be there if `authorId` is not null; a field that can't be
    // read as a column makes it uncertain.
    const isThere = by.length > 0 && by.every((column) => column?.isNullable === false)
    return [[name, { to, isMany: one.path === 'drizzle.many', isThere }] as const]
  })
  // Several calls for one table add up, and a later one wins for the same name. The key is the
  // `Table` object itself, so a lookup needs that very object.
  if (from) relations(tracer).set(from, new Map([...(relations(tracer).get(from) ?? []), ...known]))
  return unknown
}

// ---- Questions

/** Rows of a query that names no columns: after a join, they hold each table under its name. */
const wholes = new WeakMap<Value, readonly (readonly [Table, boolean])[]>()

/** The same of one that does, with the tables of which there may be no row. */
const chosen = new WeakMap<Value, { fields: Value; loose: readonly Table[] }>()

const rows = (row: Value): Value => list([row], true)

/**
 * The fields are kept beside the finished list because a later left join can make some of them
 * nullable, and then the row is built anew from them.
 */
const choose = (fields: Value, loose: readonly Table[] = []): Value => {
  const found = rows(selected(fields, loose))
  chosen.set(found, { fields, loose })
  return found
}

const from: Native = ({ self, args }) => {
  const asked = oneOf(self)
  const of = tableIn(args[0])
  const fields = asked.is === 'outside' ? (asked.data as Value | undefined) : undefined
  // Named fields decide the row, whatever table is read. Without them it is the table's whole row,
  // noted in `wholes` so that a join can put it under its name.
  if (fields) return choose(fields)
  if (!of) return rows(unknown)
  const found = rows(shaped(of.schema))
  wholes.set(found, [[of, false]])
  return found
}

/** `{ id: users.id, posts: count() }` */
const selected = (fields: Value, loose: readonly Table[] = []): Value => {
  const one = oneOf(fields)
  if (one.is !== 'object') return unknown
  const members = [...one.members].map(([name, value]): [string, Value] => {
    const shape = Shape.in(value)
    // A value without a shape is either a group such as `{ author: { id: users.id } }`, which is
    // gone through in the same way, or kept as it is.
    if (!shape) return [name, oneOf(value).is === 'object' ? selected(value, loose) : value]
    // This goes by identity, as columns of different tables may have equal schemas. After
    // `leftJoin(posts, …)`, both `title: posts.title` and `post: posts` may be null.
    const mayLack = loose.some(
      (of) => of === shape || [...of.columns.values()].some((column) => column === shape),
    )
    return [name, shaped(mayLack ? orNull(shape.schema) : shape.schema)]
  })
  return { ...object(members), ...(one.open && { open: true }) }
}

const joins =
  (isOptional: boolean): Native =>
  ({ self = unknown, args: [other] }) => {
    const known = wholes.get(self)
    const of = tableIn(other)
    const said = chosen.get(self)
    // Named fields change only through a join that may find no row. Other joins hand back the same
    // list, and with it what `chosen` knows of it.
    if (said && of && isOptional) return choose(said.fields, [...said.loose, of])
    if (!known || !of) return self
    // The row is rebuilt from all tables so far: `from(users).leftJoin(posts, …)` turns the flat
    // user into an object with `users` and a `posts` that may be null, and a further join adds a
    // third key.
    const all = [...known, [of, isOptional] as const]
    const found = rows(
      object(all.map(([{ name, schema }, isMaybe]) => [name, shaped(isMaybe ? orNull(schema) : schema)])),
    )
    // The maps are keyed by the list value, so a new list has to be noted or the next join would
    // not know its tables.
    wholes.set(found, all)
    return found
  }

/** `eq(users.id, id)`, `inArray(users.id, ids)`: what is held against a column is of its kind, and never `undefined`. */
const compared =
  (areMany: boolean): Native =>
  ({ tracer, args: [of, value] }) => {
    const one = columnIn(of)
    const other = oneOf(value)
    // Only a value that comes from the request learns something here; comparing two columns tells
    // nothing about it.
    if (!one || other.is !== 'input') return unknown
    ;(areMany ? other.input.any : other.input).becomes(one.base)
    // A comparison inside a branch may not happen, so it doesn't make the value required. `??=`
    // lets an earlier decision stand, even if that was `false`.
    if (tracer.branches === 0 && other.input.isPart) other.input.required ??= true
    return unknown
  }

/** `.values({ name })`, `.set({ name })` */
const keeps =
  (isNew: boolean): Native =>
  ({ self, args: [given = unknown], tracer }) => {
    const one = oneOf(self)
    const of = one.is === 'outside' ? tableIn(one.args?.[0]) : undefined
    // `values` takes one row or a list of them, and both end up as a list of parts. A list without
    // known items is treated as a single part.
    const parts = itemsOf(given).length > 0 ? itemsOf(given) : [given]
    for (const part of parts)
      for (const [name, value] of membersOf(part)) {
        const to = of?.columns.get(name)
        const sent = oneOf(value)
        if (to && sent.is === 'input') sent.input.becomes(to.base)
      }
    if (of) takeIn(tracer, parts, newRowOf(of), isNew)
    const { body } = tracer.contract
    // What is handed over whole is marked as passed on, except a body with `isSaid` set. A mark
    // that was set before stays.
    for (const whole of wholesIn(given)) whole.isPassedOn ||= whole !== body || !body.isSaid
    return self
  }

/** What a new row is made of. */
const newRowOf = ({ columns }: Table): JsonObject =>
  withFields(
    { type: 'object' },
    [...columns].map(([name, { schema, isNullable, hasDefault }]) => [
      name,
      { schema, isNeeded: !isNullable && !hasDefault, isGiven: false },
    ]),
  )

const returning: Native = ({ self, args: [fields] }) => {
  const one = oneOf(self)
  const of = one.is === 'outside' ? tableIn(one.args?.[0]) : undefined
  // `returning({ id: users.id })` gives just those fields, a bare `returning()` the whole row. The
  // table is still known because `values`, `set` and `where` hand on the value that `insert`,
  // `update` or `delete` made.
  return rows(fields ? selected(fields) : of ? shaped(of.schema) : unknown)
}

/** `db.query.users.findFirst({ columns: { id: true }, with: { posts: true } })` */
function related(tracer: Tracing, of: Table, question: Value | undefined, depth = 0): JsonObject {
  const said = membersOf(question)
  const wanted = [...membersOf(said.get('columns'))]
  const names = wanted.filter(([, one]) => !isFalse(one)).map(([name]) => name)
  // Without `columns` all are kept. `{ id: true, name: false }` keeps `id` alone, as one wanted
  // column makes it a list of what is wanted. `{ password: false }` keeps all but that.
  const isKept = (name: string) =>
    wanted.length === 0 || (names.length > 0 ? names.includes(name) : !wanted.some(([one]) => one === name))
  // This has to be a new object, since relations are added to it below and the table's own schema
  // must stay as it is.
  const properties = Object.fromEntries(
    Object.entries(recordOf(of.schema.properties)).filter(([name]) => isKept(name)),
  )
  // Past depth 5 no relations are followed, which bounds the nesting.
  for (const [name, within] of depth > 5 ? [] : membersOf(said.get('with'))) {
    const relation = relations(tracer).get(of)?.get(name)
    // `posts: true` asks for the whole row, while an object is a question of its own with
    // `columns` and `with`. A relation that wasn't noted still gets its key, with an empty schema
    // that allows anything.
    const row = relation ? related(tracer, relation.to, isTrue(within) ? undefined : within, depth + 1) : {}
    properties[name] = relation?.isMany
      ? { type: 'array', items: row }
      : relation?.isThere
        ? row
        : relation
          ? orNull(row)
          : {}
  }
  // A relation that finds no row is null in the answer and not left out, so its key is required as
  // well.
  return { type: 'object', properties, required: Object.keys(properties) }
}

const queried =
  (isMany: boolean): Native =>
  ({ self, args: [question], tracer }) => {
    // `self` is the table that `drizzle.queries.*` found for the name after `db.query`.
    const of = tableIn(self)
    const row = of ? shaped(related(tracer, of, question)) : unknown
    return isMany ? rows(row) : row
  }

const drivers =
  'node-postgres postgres-js libsql libsql/web libsql/node better-sqlite3 mysql2 neon-http neon-serverless d1 bun-sqlite bun-sql pglite planetscale-serverless vercel-postgres sql-js'
/**
 * A store is either made by a `drizzle` call or known by its declared type alone, as in a
 * parameter `db: NodePgDatabase`. Both need the same methods.
 */
const stores = [
  store,
  ...'node-postgres.NodePgDatabase postgres-js.PostgresJsDatabase libsql.LibSQLDatabase better-sqlite3.BetterSQLite3Database mysql2.MySql2Database neon-http.NeonHttpDatabase neon-serverless.NeonDatabase d1.DrizzleD1Database bun-sqlite.BunSQLiteDatabase pglite.PgliteDatabase planetscale-serverless.PlanetScaleDatabase vercel-postgres.VercelPgDatabase pg-core.PgDatabase pg-core.PgTransaction sqlite-core.BaseSQLiteDatabase sqlite-core.SQLiteTransaction mysql-core.MySqlDatabase mysql-core.MySqlTransaction'
    .split(' ')
    .map((name) => `drizzle-orm/${name}`),
]

/** The tables that a store was told, or that its type names. */
const tablesOf: Property = (self, tracer) => {
  const one = oneOf(self)
  if (one.is !== 'outside') return undefined
  const [typed] = one.types ?? []
  const said = one.data as { schema: Value; module: Module } | undefined
  // What the `drizzle` call was given goes before the type argument, as in `NodePgDatabase<typeof
  // schema>`. Names are looked up with schema and module together, so if one is lacking, neither
  // is handed on.
  const schema = said?.schema ?? (typed && tracer.instance(typed))
  const module = said?.module ?? typed?.module
  return outside('drizzle.queries', schema && module ? { data: { schema, module } } : {})
}

/**
 * A bare `select()` leaves its data `undefined`, which `from` takes as a wish for the whole row. A
 * change keeps its arguments, as the later steps read the table from the first.
 */
const starts = {
  ...each('select selectDistinct selectDistinctOn', ({ args }: Call) =>
    outside('drizzle.select', { data: args.at(-1) }),
  ),
  ...each('insert update delete', ({ args }: Call) => outside(change, { args })),
  $count: () => shaped(integer),
  // The callback gets the store itself as its transaction, so queries in it are traced alike, and
  // its result is that of the whole call.
  transaction: ({ self = outside(store), args: [does = unknown], tracer, module }: Call) =>
    tracer.call(does, [self], module),
  ...each('with $with', ({ self }: Call) => self),
}

/**
 * A query finds its natives by the value it has reached: `select` on a store leads to `from`, and
 * that gives a list, on which joins and filters hang. Steps such as `where` must hand back the
 * very same list, as `wholes` and `chosen` are looked up by it.
 */
export const drizzleLibrary: Knowledge = {
  calls: {
    ...methodsOf(
      cores,
      Object.fromEntries(
        Object.keys(kinds).map((name): [string, Native] => [
          name,
          (call) => columnValue(new Column(kindOf(name, call))),
        ]),
      ),
    ),
    ...methodsOf(cores, {
      ...each('pgTable sqliteTable mysqlTable singlestoreTable', makeTable),
      ...each('pgSchema mysqlSchema', () => outside('drizzle.schema')),
      ...each('pgTableCreator sqliteTableCreator mysqlTableCreator', () => outside('drizzle.schema.table')),
      ...each('pgEnum mysqlEnum', (({ args }) =>
        outside(choice, {
          data: { type: 'string', enum: itemsOf(args.at(-1)).map(plainTextOf) },
        })) as Native),
    }),
    'drizzle.schema.table': makeTable,
    // Calling an enum, as in `role('role')`, makes a column from the schema that was stored when
    // the enum was defined.
    [choice]: ({ data }) => columnValue(new Column(data as JsonObject)),
    ...methodsOf([column], columnSteps),
    ...each('drizzle-orm.relations drizzle-orm/relations.relations', noteRelations),
    'drizzle.one': ({ args }) => outside('drizzle.one', { args }),
    'drizzle.many': ({ args }) => outside('drizzle.many', { args }),
    ...each(
      'drizzle-zod.createSelectSchema drizzle-valibot.createSelectSchema drizzle-typebox.createSelectSchema',
      describing(false),
    ),
    ...each(
      'drizzle-zod.createInsertSchema drizzle-valibot.createInsertSchema drizzle-typebox.createInsertSchema',
      describing(true),
    ),
    // `sql<number>`count(*)``
    ...each('drizzle-orm.sql drizzle-orm/sql.sql', (({ types, tracer }) =>
      types[0] ? tracer.instance(types[0]) : unknown) as Native),
    ...each('shaped.mapWith instance.mapWith any.mapWith', (({ self, args: [to] }) => {
      // Only `Number` changes the type; with any other mapper the one known before stays.
      const one = oneOf(to)
      return one.is === 'outside' && one.path === 'Number' ? shaped(number) : self
    }) as Native),
    // `sql<number>`count(*)`.as('count')`
    'any.as': ({ self, module }) =>
      module.language === 'javascript' && /^(?:shaped|instance)$/.test(oneOf(self).is) ? self : undefined,
    ...each('drizzle-orm.getTableColumns drizzle-orm.getColumns', (({ args }) => {
      const of = tableIn(args[0])
      // These are still the table's own columns, so a left join can tell whose they are when they
      // are spread into `select`.
      return of && object([...of.columns].map(([name, one]) => [name, columnValue(one)]))
    }) as Native),
    ...each(
      'drizzle-orm.eq drizzle-orm.ne drizzle-orm.gt drizzle-orm.gte drizzle-orm.lt drizzle-orm.lte',
      compared(false),
    ),
    ...each('drizzle-orm.inArray drizzle-orm.notInArray', compared(true)),
    ...each('drizzle-orm.count drizzle-orm.countDistinct', () => shaped(integer)),
    ...each('drizzle-orm.sum drizzle-orm.avg', () => shaped(orNull(string))),
    ...each('drizzle-orm.min drizzle-orm.max', (({ args }) => {
      const one = columnIn(args[0])
      // Both are null when there are no rows. Starting from `base` adds the null once, also for a
      // nullable column.
      return one && shaped(orNull(one.base))
    }) as Native),
    ...Object.fromEntries(
      drivers.split(' ').map((name): [string, Native] => [
        `drizzle-orm/${name}.drizzle`,
        ({ args, module }) => {
          // The schema may be in either place: `drizzle(client, { schema })` or `drizzle({ client,
          // schema })`.
          const schema = args.map((one) => membersOf(one).get('schema')).find(Boolean)
          return outside(store, { data: { schema: schema ?? unknown, module } })
        },
      ]),
    ),
    ...methodsOf(stores, starts),
    'drizzle.select.from': from,
    ...methodsOf([change], {
      values: keeps(true),
      set: keeps(false),
      returning,
      ...each(
        'where onConflictDoNothing onConflictDoUpdate onDuplicateKeyUpdate from',
        ({ self }: Call) => self,
      ),
    }),
    ...methodsOf(['list'], {
      ...each('leftJoin fullJoin', joins(true)),
      ...each('innerJoin rightJoin crossJoin', joins(false)),
      ...each(
        'where orderBy groupBy having offset $dynamic prepare execute for as',
        ({ self }: Call) => self,
      ),
    }),
    // `find: db.query.users.findFirst().prepare()`, and later `statements.find.execute({ id })`
    ...each('shaped.prepare shaped.execute', ({ self }: Call) => self),
    [`${table}.findFirst`]: queried(false),
    [`${table}.findMany`]: queried(true),
  },
  members: {
    [`${table}.*`]: (self, _, name) => {
      const of = tableIn(self)
      const one = of?.columns.get(name)
      // The column itself is returned and not just its type, so that comparisons and selections
      // can recognise it.
      if (one) return columnValue(one)
      if (name === '$inferInsert') return shaped({ type: 'object', properties: of?.schema.properties ?? {} })
      return name === '$inferSelect' ? shaped(of?.schema ?? {}) : undefined
    },
    [`${choice}.enumValues`]: (self) => {
      const one = oneOf(self)
      const said = one.is === 'outside' ? recordOf(one.data).enum : undefined
      return Array.isArray(said) ? list(said.map((name) => text(String(name)))) : undefined
    },
    ...each(stores.map((name) => `${name}.query`).join(' '), tablesOf),
    'drizzle.queries.*': (self, tracer, name) => {
      const one = oneOf(self)
      const said = one.is === 'outside' ? (one.data as { schema: Value; module: Module }) : undefined
      // A schema given to the store is asked first. The search that follows it depends on what was
      // traced before, as `makeTable` fills the set of modules.
      const told = said && tracer.member(said.schema, name, said.module)
      // A store that is made out of sight knows the tables by the same names as the program.
      const all = tableIn(told)
        ? [told]
        : [...homes(tracer)].map((home) => tracer.names.find(home, name, 'value'))
      // The same name may mean something else in one of the modules, so the first that is a table
      // is taken.
      return all.find((one) => tableIn(one))
    },
  },
}
