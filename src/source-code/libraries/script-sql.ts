/*
 * Works out what a traced program gets back from SQL sent through common database drivers. The
 * statement's text is found in the call, its row is derived under the driver's dialect, and the
 * row is put in the form which that driver hands over. Where a statement is prepared first, its
 * text travels as data on the statement value, and a later call reads it from there.
 */
import type { Call, Knowledge, Native } from '../program/natives'
import { methodsOf } from '../program/natives'
import {
  list,
  membersOf,
  object,
  oneOf,
  outside,
  shaped,
  textOf,
  unknown,
  type Value,
} from '../program/values'
import { each, integer } from '../types/basics'
import { orNull } from '../types/combined'
import { rowOf } from './sql-rows'
import type { Dialect } from './sql-tables'

// Drivers of databases take statements of SQL, and give rows in forms of their own.

const statement = 'sql.Statement'

/** The rows of a statement, which may stand in an object: `query({ text: 'SELECT …', values })`. */
function rowIn(
  { tracer }: Pick<Call, 'tracer'>,
  said: Value | undefined,
  dialect: Dialect,
): Value | undefined {
  // `text` goes before `sql`, and without either the argument itself is read as the statement. If
  // its text is not known there is no row, and callers give undefined.
  const parts = membersOf(said)
  const sql = textOf(parts.get('text') ?? parts.get('sql') ?? said)
  const row = sql === undefined ? undefined : rowOf(tracer, sql, dialect)
  return row && shaped(row)
}

/** What a statement was prepared of. */
const textIn = ({ self }: Call): Value | undefined => {
  const one = oneOf(self)
  return one.is === 'outside' ? (one.data as Value) : undefined
}

const many = (row: Value): Value => list([row], true)
/**
 * A query for one row may find none, so null is added to its shape.
 */
const first = (row: Value): Value => (row.is === 'shaped' ? shaped(orNull(row.schema)) : row)

/** `database.all(sql, (error, rows) => …)`: whoever hands over a function gets the rows there. */
const answering =
  (dialect: Dialect, form: (row: Value) => Value[]): Native =>
  (call) => {
    const row = rowIn(call, call.args[0], dialect)
    if (!row) return undefined
    const given = form(row)
    const then = call.args.at(-1)
    // Callbacks take the error first, so they are called with null and then the results; the call
    // itself then gives nothing known.
    if (then?.is !== 'function') return given[0]
    call.tracer.call(then, [nothing, ...given], call.module)
    return unknown
  }
const nothing: Value = { is: 'constant', value: null }

/**
 * Arguments here are values to bind, so the SQL comes from `self`.
 */
const prepared =
  (form: (row: Value) => Value): Native =>
  (call) => {
    const row = rowIn(call, textIn(call), 'sqlite')
    return row && form(row)
  }

/**
 * `pg.Pool` becomes `pg.Pool()`, which names what creating one gives.
 */
const made = (names: string): string[] => names.split(' ').map((name) => `${name}()`)

const asResult = (row: Value): Value[] => [
  object([
    ['rows', many(row)],
    ['rowCount', shaped(integer)],
  ]),
]
/**
 * A client taken from a pool keeps the pool's value, so `query` on it is found under the same
 * names.
 */
const itself: Native = ({ self }) => self

const ofMysql = made(
  'mysql.createPool mysql.createConnection mysql.default.createPool mysql.default.createConnection mysql2.createPool mysql2.createConnection mysql2.default.createPool mysql2.default.createConnection',
)
const ofMysqlPromise = [
  ...made(
    'mysql2/promise.createPool mysql2/promise.createConnection mysql2/promise.default.createPool mysql2/promise.default.createConnection',
  ),
  ...ofMysql.map((one) => `${one}.promise()`),
]

export const sqlDrivers: Knowledge = {
  calls: {
    ...methodsOf(made('better-sqlite3 better-sqlite3.default node:sqlite.DatabaseSync bun:sqlite.Database'), {
      ...each('prepare query', (({ args }) => outside(statement, { data: args[0] })) as Native),
    }),
    ...methodsOf([statement], {
      ...each('all iterate', prepared(many)),
      get: prepared(first),
    }),
    ...methodsOf(made('sqlite3.Database sqlite3.default.Database sqlite.open'), {
      all: answering('sqlite', (row) => [many(row)]),
      ...each(
        'get each',
        answering('sqlite', (row) => [first(row)]),
      ),
    }),
    ...methodsOf(made('pg.Pool pg.Client pg.default.Pool pg.default.Client'), {
      connect: itself,
      query: answering('postgres', asResult),
    }),
    ...methodsOf(ofMysql, {
      ...each(
        'query execute',
        answering('mysql', (row) => [many(row)]),
      ),
    }),
    ...methodsOf(ofMysqlPromise, {
      getConnection: itself,
      ...each('query execute', ((call) => {
        const row = rowIn(call, call.args[0], 'mysql')
        // The promise form resolves to a pair, so `const [rows] = await pool.query(sql)` must take
        // the whole list, not its first row.
        return row && list([many(row), unknown])
      }) as Native),
    }),
  },
}
