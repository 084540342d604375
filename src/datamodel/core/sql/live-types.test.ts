/*
 * Checks two questions about a column that already exists in a database: whether its type can hold
 * what the API allows, and whether changing its type would keep the values in it. The first is
 * tested with model columns for three dialects, the second with pairs of type names alone.
 */
import { expect, test } from 'vitest'
import type { EntityColumn } from '../entities/entity'
import { type DialectId, sqlDialects } from './dialects'
import { fitsLiveType, keepsValues } from './live-types'

const text = (more: Partial<EntityColumn> = {}) => ({ jsonType: 'string' as const, ...more })

// A live enum may hold more values than the API names, but none of the API's may be absent.
test.each<[DialectId, Partial<EntityColumn>, string, boolean]>([
  ['mysql', text(), 'varchar(191)', true],
  ['mysql', text({ maxLength: 100 }), 'varchar(191)', true],
  ['mysql', text({ maxLength: 200 }), 'varchar(191)', false],
  ['mysql', text({ enumValues: ['open', 'paid'] }), 'varchar(20)', true],
  ['mysql', text({ enumValues: ['open', 'paid'] }), "enum('paid','open','lost')", true],
  ['mysql', text({ enumValues: ['open', 'paid'] }), "enum('open')", false],
  ['mysql', text({ format: 'date-time' }), 'date', false],
  ['mysql', text({ format: 'date' }), 'datetime', true],
  ['mysql', { jsonType: 'number', format: 'double' }, 'decimal(10,2)', true],
  ['mysql', { jsonType: 'number' }, 'int(11)', false],
  ['mysql', { jsonType: 'object' }, 'longtext', true],
  ['mysql', { jsonType: 'integer' }, 'year(4)', true],
  ['mysql', { jsonType: 'array' }, "set('a','b')", true],
  ['mysql', { jsonType: 'object' }, "set('a','b')", false],
  ['sqlserver', text({ maxLength: 5000 }), 'nvarchar(max)', true],
  ['sqlserver', { jsonType: 'boolean' }, 'int', true],
  ['oracle', { jsonType: 'integer' }, 'NUMBER', true],
  ['oracle', text({ maxLength: 60 }), 'VARCHAR2(40 CHAR)', false],
])('%s: what the API allows for %o fits %s: %s', (dialect, given, liveType, expected) => {
  const column = { name: 'a', columnName: 'a', ...given } as EntityColumn
  // The wanted type comes from the dialect itself, so these cases also depend on its type mapping.
  const type = sqlDialects[dialect].columnType(column)
  expect(fitsLiveType({ column, type, isIdentity: false, isNullable: true }, liveType)).toBe(expected)
})

// The direction matters: each int can be written as text, but not each text is a number, and a
// DATE loses the time of a datetime. BINARY_FLOAT fails because a 32-bit float cannot hold each
// number of ten digits exactly.
test.each([
  ['tinyint(4)', "ENUM('a', 'b')", false],
  ['varchar(20)', "ENUM('1', '2')", false],
  ['varchar(20)', 'BIGINT', false],
  ['decimal(10,2)', 'INT', false],
  ['datetime', 'DATE', false],
  ['int', 'DATETIME(6)', false],
  ['int', 'VARCHAR(255)', true],
  ['int', 'DECIMAL(18,4)', true],
  ['date', 'DATETIME(6)', true],
  ["enum('a')", 'VARCHAR(9)', true],
  ['NUMBER(10)', 'BINARY_FLOAT', false],
])('a change from %s to %s keeps each value: %s', (from, to, expected) =>
  expect(keepsValues(from, to)).toBe(expected),
)
