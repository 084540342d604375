/*
 * Checks the SQL Server and Oracle drivers without a server. The catalogue statements go through a
 * parser for their dialect, and rows written by hand go through the functions that turn them into
 * columns and values. The address for Oracle is checked as text.
 */
import { expect, test } from 'vitest'
import { syntaxErrors } from '../../../datamodel/core/test/syntax-errors'
import { connectString, exactNumber, catalogue as oracle } from './oracle'
import { readingOnly, catalogue as sqlServer, withoutZone } from './sql-server'

// Neither server runs where these tests do: what they would be sent is parsed, what they would answer is written here.

test('the statements for SQL Server and Oracle are well formed', () => {
  for (const ask of [
    sqlServer.tables,
    sqlServer.views,
    sqlServer.columns,
    sqlServer.foreignKeys,
    sqlServer.indexes,
    sqlServer.firstRows('[a].[b]', 5, []),
  ])
    expect(syntaxErrors(readingOnly(ask, 200), 'sqlserver')).toEqual([])
  // Oracle's statements carry no semicolon of their own, so one is added for the parser.
  const { tables, views, columns, foreignKeys, indexes, functions, firstRows } = oracle
  for (const ask of [tables, views, columns, foreignKeys, indexes, functions!, firstRows('"A"."B"', 5, [])])
    expect(syntaxErrors(`${ask};`, 'oracle')).toEqual([])
})

// After the name of the type come its length in bytes, its precision and its scale. An nvarchar
// takes two bytes a character, so 510 becomes 255, and -1 stands for max.
test.each([
  [['nvarchar', 510, 0, 0], 'nvarchar(255)'],
  [['nvarchar', -1, 0, 0], 'nvarchar(max)'],
  [['varbinary', -1, 0, 0], 'varbinary(max)'],
  [['char', 36, 0, 0], 'char(36)'],
  [['decimal', 9, 18, 4], 'decimal(18,4)'],
  [['datetime2', 8, 27, 7], 'datetime2(7)'],
  [['bigint', 8, 19, 0], 'bigint'],
])('SQL Server calls %j %s', (type, dataType) => {
  // Flags that arrive as 1 must come out as true, not as a number.
  expect(sqlServer.toColumn(['a', ...type, false, 1, 'Latin1_BIN', 1])).toEqual({
    name: 'a',
    dataType,
    nullable: false,
    isPrimaryKey: true,
    collation: 'COLLATE Latin1_BIN',
    isReferable: true,
  })
})

// After the type come bytes, characters, their unit, precision and scale. A NUMBER with scale 0
// but no precision holds 38 digits; with neither it stays bare. TIMESTAMP(6) has its digits in the
// name already, so they must not be added twice.
test.each([
  [['NUMBER', 22, 0, null, 19, 0], 'NUMBER(19)'],
  [['NUMBER', 22, 0, null, 18, 4], 'NUMBER(18,4)'],
  [['NUMBER', 22, 0, null, null, null], 'NUMBER'],
  [['NUMBER', 22, 0, null, null, 0], 'NUMBER(38)'],
  [['VARCHAR2', 1020, 255, 'C', null, null], 'VARCHAR2(255 CHAR)'],
  [['VARCHAR2', 255, 255, 'B', null, null], 'VARCHAR2(255 BYTE)'],
  [['NVARCHAR2', 510, 255, 'C', null, null], 'NVARCHAR2(255)'],
  [['TIMESTAMP(6)', 11, 0, null, null, 6], 'TIMESTAMP(6)'],
  [['RAW', 16, 0, null, null, null], 'RAW(16)'],
])('Oracle calls %j %s', (type, dataType) => {
  expect(oracle.toColumn(['A', ...type, 'Y', 0, 1])).toEqual({
    name: 'A',
    dataType,
    nullable: true,
    isPrimaryKey: false,
    isReferable: true,
  })
})

test('values keep their digits, and times that know no zone get none', () => {
  // The long number lies beyond 2^53, where a JavaScript number would round it, so it stays text.
  expect(['12', '0.5', '12345678901234567890', null].map(exactNumber)).toEqual([
    12,
    0.5,
    '12345678901234567890',
    null,
  ])
  const time = new Date('2024-02-29T12:30:00.500Z')
  // The parts are taken in UTC, so the result is the same wherever the tests run.
  expect(['DateTime2', 'Date', 'Time'].map((type) => withoutZone(time, type))).toEqual([
    '2024-02-29 12:30:00.500',
    '2024-02-29',
    '12:30:00.500',
  ])
  // This type does know its zone, so the very same Date comes back.
  expect(withoutZone(time, 'DateTimeOffset')).toBe(time)
})

const login = {
  host: 'db.example.com',
  port: 2484,
  user: 'reader',
  password: 's3cret',
  database: 'ORCLPDB1',
  isEncrypted: true,
  trustServerCertificate: false,
}

test("Oracle's address can't smuggle in settings", () => {
  expect(connectString(login)).toBe(
    '(DESCRIPTION=(ADDRESS=(PROTOCOL=tcps)(HOST=db.example.com)(PORT=2484))(CONNECT_DATA=(SERVICE_NAME=ORCLPDB1)))',
  )
  // A bracket could close HOST and open another setting, and a question mark could begin
  // parameters. Such names are refused, not escaped.
  for (const change of [{ host: 'a)(PROTOCOL=tcp' }, { database: 'a?wallet_location=/tmp' }])
    expect(() => connectString({ ...login, ...change })).toThrow('is no name of')
})
