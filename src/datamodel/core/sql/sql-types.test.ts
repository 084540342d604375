/*
 * Pins both directions between modeled columns and SQL types, and the comparison between them:
 * columnType writes a type for a dialect, sqlTypesCompatible compares it with a live one, and
 * jsonSchemaForSqlType reads a live one back.
 */
import { expect, test } from 'vitest'
import { type DialectId, sqlDialects, type TypedColumn } from './dialects'
import { jsonSchemaForSqlType, sqlTypesCompatible } from './sql-types'

const string = (more: Partial<TypedColumn> = {}): TypedColumn => ({ jsonType: 'string', ...more })

// A list becomes an ENUM in MySQL only if it is complete and its values differ by more than case;
// 'asc' and 'ASC' fall back to a text of the longest value, 3. In SQL Server "confirmed" sets the
// length to 9.
test.each<[DialectId, TypedColumn, string]>([
  ['mysql', string({ maxLength: 20_000 }), 'TEXT'],
  ['mysql', string({ maxLength: 16_383 }), 'VARCHAR(16383)'],
  ['mysql', string({ enumValues: ['draft', "it's", 'a\\b\\'] }), "ENUM('draft', 'it''s', 'a\\\\b\\\\')"],
  ['mysql', string({ enumValues: ['2024'], format: 'date' }), "ENUM('2024')"],
  ['mysql', string({ enumValues: ['one'], hasMoreValues: true }), 'VARCHAR(255)'],
  ['mysql', string({ format: 'uri', maxLength: 2000 }), 'VARCHAR(2000)'],
  ['mysql', string({ enumValues: ['asc', 'ASC'] }), 'VARCHAR(3)'],
  ['sqlserver', string({ enumValues: ['one', 'confirmed'] }), 'NVARCHAR(9)'],
  ['sqlserver', string({ maxLength: 4001 }), 'NVARCHAR(MAX)'],
  ['oracle', string({ format: 'time' }), 'VARCHAR2(8 CHAR)'],
  ['oracle', { jsonType: 'number', format: 'double' }, 'BINARY_DOUBLE'],
])('%s stores %o as %s', (dialect, column, type) => {
  expect(sqlDialects[dialect].columnType(column)).toBe(type)
})

// Lengths count only where both sides have one, so 'varchar' fits VARCHAR(255) and 'varchar(100)'
// does not. Words after the brackets make the whole text a type of its own, as with the time zone.
test.each([
  ['BIGINT', 'int', true],
  ['BIGINT', 'bigint(20) unsigned', true],
  ['VARCHAR(255)', 'varchar(100)', false],
  ['VARCHAR(255)', 'varchar', true],
  ['TINYINT(1)', 'tinyint(4)', false],
  ['DECIMAL(18,4)', 'decimal(18, 4)', true],
  ['NVARCHAR(MAX)', 'ntext', false],
  ['TIMESTAMP(6)', 'TIMESTAMP(6) WITH TIME ZONE', false],
])('%s and %s are one type: %s', (model, live, expected) => {
  expect(sqlTypesCompatible(model, live)).toBe(expected)
})

const int32 = { type: 'integer', format: 'int32' }
const int64 = { type: 'integer', format: 'int64' }

// The edges matter here: 9 digits are still int32, 20000 is too long to be kept as maxLength, and
// 'interval' must not pass for an 'int'.
test.each([
  ['tinyint(1) unsigned', { type: 'boolean' }],
  ['bit(1)', { type: 'boolean' }],
  ['tinyint(4)', int32],
  ['bigint(20)', int64],
  ['NUMBER(19)', int64],
  ['number(9,0)', int32],
  ['number(10,2)', { type: 'number' }],
  ['binary_float', { type: 'number' }],
  ['varchar(255)', { type: 'string', maxLength: 255 }],
  ['nvarchar(max)', { type: 'string' }],
  ['varchar(20000)', { type: 'string' }],
  ['char(36)', { type: 'string', maxLength: 36 }],
  ['timestamp with time zone', { type: 'string', format: 'date-time' }],
  ['smalldatetime', { type: 'string', format: 'date-time' }],
  ['interval', { type: 'string' }],
  ['long raw', { type: 'string' }],
  ["ENUM('Active','a, b','it''s')", { type: 'string', enum: ['Active', 'a, b', "it's"] }],
  [undefined, { type: 'string' }],
])('a live %s reads as %o', (type, schema) => expect(jsonSchemaForSqlType(type)).toEqual(schema))
