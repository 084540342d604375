/*
 * Gathers the columns of each table from schema dumps and from traced migrations, and answers what
 * type a column has. All of it goes into one map that is shared through the tracer: dumps fill it
 * when it is first asked for, and the calls of migrations then change it in place. A `Blueprint`
 * carries its table into the closure of the migration, where each column call writes to it.
 * Readers see what has been traced until then, so migrations have to be traced first, and in their
 * order, as renaming and dropping need what earlier ones made.
 */
import type { JsonObject } from '../../../base/record'
import { type Dialect, heldAs, tablesIn } from '../../libraries/sql-tables'
import { type Call, methodsOf, type Native, type Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { type Outside, oneOf, outside, plainTextOf, text, unknown } from '../../program/values'
import { anything, each, format, integer, isAnything, respelled, string } from '../../types/basics'
import { classOf } from '../marks'
import { listOfTexts } from './laravel-rules'

// Migrations say which columns the tables of a program have: `Schema::create('cars', function (Blueprint $table) { … })`

export interface Column {
  schema: JsonObject
  isNullable: boolean
}
/** Its columns by their names. */
export class Table extends Map<string, Column> {
  /** What makes it was read, and not only what changes it later. */
  isWhole = false
}

/** `php artisan schema:dump` writes down what older migrations have made, and these may go then. */
const dump = /(?:^|\/)database\/schema\/(?!sqlite)(\w+)-schema\.(?:sql|dump)$/

export const tablesOf = once(({ program }: Tracing): Map<string, Table> => {
  const tables = new Map<string, Table>()
  for (const [path, source] of program.settings) {
    const [, database] = dump.exec(path) ?? []
    // `pgsql-schema.sql` gives `pgsql` and is read as postgres; other names are read as mysql.
    if (database) addWritten(tables, source, /^(?:pg|postgres)/.test(database) ? 'postgres' : 'mysql')
  }
  return tables
})

/** `CREATE TABLE cars (…)` */
function addWritten(tables: Map<string, Table>, sql: string, dialect: Dialect): void {
  for (const [name, { columns }] of tablesIn([sql])) {
    // A table that is known already keeps its columns, and those written here replace the ones of
    // the same name.
    const table = tables.get(name) ?? new Table()
    for (const [column, written] of columns) table.set(column, heldAs(written, dialect))
    table.isWhole = true
    tables.set(name, table)
  }
}

export const columnAt = (tracer: Tracing, table: string, column: string): JsonObject | undefined =>
  tablesOf(tracer).get(table)?.get(column)?.schema

/** What may be sent for a column; without a table, for all columns of this name, if they agree. */
export function typeAt(tracer: Tracing, table: string | undefined, column: string): JsonObject | undefined {
  const names = table === undefined ? [...tablesOf(tracer).keys()] : [table]
  // Tables without this column have no say in whether the others agree.
  const found = names.map((one) => columnAt(tracer, one, column)).filter((one) => one !== undefined)
  // `status` as a string in one table and an integer in another leaves two types, and so no
  // answer. A column that holds anything counts as a type of its own, so it disagrees with a
  // string as well.
  const [type, ...others] = new Set(found.map((one) => (isAnything(one) ? anything : one.type)))
  if (others.length > 0) return undefined
  if (type === anything) return anything
  // This is also where a column ends up that no table has, since the set is empty then.
  if (typeof type !== 'string') return undefined
  // Dates are read in many forms.
  return { type, ...(found.every(({ format }) => format === 'uuid') && { format: 'uuid' }) }
}

const kinds: Record<string, JsonObject> = {
  ...each(
    'id bigIncrements increments integer bigInteger smallInteger tinyInteger mediumInteger unsignedInteger unsignedBigInteger unsignedTinyInteger unsignedSmallInteger unsignedMediumInteger foreignId year',
    { type: 'integer' },
  ),
  ...each('string text longText mediumText tinyText char ipAddress macAddress slug', {
    type: 'string',
  }),
  ...each('decimal float double unsignedDecimal', { type: 'number' }),
  boolean: { type: 'boolean' },
  ...each('json jsonb', anything),
  ...each('timestamp timestampTz dateTime datetime dateTimeTz', format('date-time')),
  date: format('date'),
  time: format('time'),
  ...each('uuid foreignUuid', format('uuid')),
  ...each('ulid foreignUlid', { type: 'string' }),
}

/**
 * Without a table behind the call there is nothing to write to, so callers go on with `?.` and
 * change nothing.
 */
const tableIn = ({ self }: Call): Table | undefined => {
  const one = oneOf(self) as Outside
  return one.data instanceof Table ? one.data : undefined
}

const column =
  (name: string, schema: JsonObject): Native =>
  (call) => {
    // `$table->id()` needs no name. Where another name can't be read, no column is stored, but one
    // is still returned for the calls chained to it.
    const called = plainTextOf(call.args[0]) ?? (name === 'id' ? 'id' : undefined)
    // The table and the returned value hold this same object, which is how a later `nullable()`
    // reaches the table. The schema is shared by the columns of one kind, so it must not be
    // changed in place.
    const made: Column = { schema, isNullable: false }
    if (called) tableIn(call)?.set(called, made)
    return outside('laravel.Column', { data: made })
  }

const changing: Native = ({ tracer, args, module }) => {
  const name = plainTextOf(args[0])
  if (name === undefined) return unknown
  const tables = tablesOf(tracer)
  const table = tables.get(name) ?? new Table()
  // Set before the closure is traced, so that the table is there for whatever the closure asks. If
  // the name can't be read, the closure isn't traced at all.
  tables.set(name, table)
  tracer.call(args[1] ?? unknown, [outside('Blueprint', { data: table })], module)
  return unknown
}

const create: Native = (call) => {
  changing(call)
  const table = tablesOf(call.tracer).get(plainTextOf(call.args[0]) ?? '')
  // `Schema::table` alone leaves this false, as it tells only of some columns.
  if (table) table.isWhole = true
  return unknown
}

const adding =
  (...names: string[]): Native =>
  (call) => {
    for (const name of names) tableIn(call)?.set(name, { schema: format('date-time'), isNullable: true })
    return unknown
  }

/** `$table->morphs('owner')` names a thing of any model. */
const related =
  (id: JsonObject, isNullable: boolean): Native =>
  (call) => {
    const name = plainTextOf(call.args[0])
    const table = name === undefined ? undefined : tableIn(call)
    // `owner` gives `owner_type` and `owner_id`, and both may be null or neither.
    table?.set(`${name}_type`, { schema: string, isNullable }).set(`${name}_id`, { schema: id, isNullable })
    return unknown
  }

export const tableCalls: Record<string, Native> = {
  'Schema.create': create,
  'Schema.table': changing,
  ...each('DB.statement DB.unprepared', (({ tracer, args }) => {
    const sql = plainTextOf(args[0])
    if (sql) addWritten(tablesOf(tracer), sql, 'mysql')
    return unknown
  }) as Native),
  'Schema.rename': ({ tracer, args }) => {
    const [from = '', to = ''] = args.map(plainTextOf)
    const tables = tablesOf(tracer)
    const table = tables.get(from)
    if (!table || !to) return unknown
    // The same table moves to its new name, with its columns and `isWhole`. An unknown table or an
    // unreadable new name changes nothing.
    tables.set(to, table)
    tables.delete(from)
    return unknown
  },
  ...methodsOf(['Blueprint'], {
    // `$table->after('name', function (Blueprint $table) { … })`
    after: ({ tracer, self, args, module }) => args[1] && tracer.call(args[1], [self ?? unknown], module),
    ...Object.fromEntries(Object.entries(kinds).map(([name, schema]) => [name, column(name, schema)])),
    rememberToken: (call) => {
      tableIn(call)?.set('remember_token', { schema: string, isNullable: true })
      return unknown
    },
    // `$table->foreignIdFor(User::class)`
    foreignIdFor: (call) => {
      const type = classOf(call.tracer, call.args[0])
      // `User::class` gives `user_id`, unless a second argument names the column.
      const name = plainTextOf(call.args[1]) ?? (type && `${respelled(type.code.name, 'snake_case')}_id`)
      // The empty name keeps `column` from falling back to `id`; with no arguments it stores
      // nothing and still returns a column to chain on.
      return column('', integer)({ ...call, args: name ? [text(name)] : [] })
    },
    morphs: related(integer, false),
    nullableMorphs: related(integer, true),
    ...each('uuidMorphs ulidMorphs', related(string, false)),
    ...each('nullableUuidMorphs nullableUlidMorphs', related(string, true)),
    // Made anew at each call, since the choices belong to this one column.
    enum: (call) => column('enum', { type: 'string', enum: listOfTexts(call.args[1]) })(call),
    ...each('timestamps timestampsTz nullableTimestamps', adding('created_at', 'updated_at')),
    ...each('softDeletes softDeletesTz', adding('deleted_at')),
    dropColumn: (call) => {
      // Takes one name as a text or several as a list.
      for (const name of [plainTextOf(call.args[0]), ...listOfTexts(call.args[0])])
        if (name) tableIn(call)?.delete(name)
      return unknown
    },
    renameColumn: (call) => {
      const [from, to] = call.args.map(plainTextOf)
      const table = tableIn(call)
      const known = table?.get(from ?? '')
      // The column moves as it is, with its type and whether it may be null. If it isn't known,
      // nothing is made up under the new name.
      if (known && to) table!.set(to, known)
      if (known && to) table!.delete(from!)
      return unknown
    },
  }),
  'laravel.Column.nullable': ({ self, args }) => {
    // `nullable()` and `nullable(true)` allow null, `nullable(false)` takes that back, and an
    // argument that isn't a constant counts as allowing it.
    const [isNullable] = args
    ;((self as Outside).data as Column).isNullable = !(isNullable?.is === 'constant' && !isNullable.value)
    return self
  },
  // `->default(0)->unique()`, `->constrained()->cascadeOnDelete()`
  'laravel.Column.*': ({ self }) => self,
}
