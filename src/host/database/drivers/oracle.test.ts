/*
 * Replaces the connection of oracledb with a played one and checks the order of statements that
 * openOracle's session sends, the limits it sets and how it fetches long values. Statements and
 * rollbacks go into one list, so their order can be compared as a whole.
 */
import oracledb from 'oracledb'
import { expect, test, vi } from 'vitest'
import { longestValue, statementSeconds } from './driver'
import { openOracle } from './oracle'

test('Oracle is asked in transactions that only read, and that end also when a statement fails', async () => {
  const asked: string[] = []
  const execute = vi.fn(async (sql: string, _names: object, _options?: oracledb.ExecuteOptions) => {
    asked.push(sql)
    if (sql.includes('broken')) throw new Error('ORA-00942')
    return { metaData: [{ name: 'NOTE' }], rows: [['a']] }
  })
  // Noted in the same list as the statements, to show that it comes after them.
  const rollback = async () => void asked.push('ROLLBACK')
  const connection = { execute, rollback, isHealthy: () => true, callTimeout: 0 }
  vi.spyOn(oracledb, 'getConnection').mockImplementation(async () => connection as never)
  const session = await openOracle({
    ...{ host: 'db.example.com', port: 1521, user: 'reader', password: 's3cret', database: 'shop' },
    ...{ isEncrypted: false, trustServerCertificate: false },
  })
  const notes = 'SELECT note FROM notes'
  expect(await session.read(notes, { limit: 200 })).toEqual({ columns: ['NOTE'], rows: [['a']] })
  // Taken before the next read, which would replace the last call with one that has no limit of
  // 200.
  const { maxRows, fetchTypeHandler } = execute.mock.lastCall![2]!
  await expect(session.read('SELECT broken')).rejects.toThrow('ORA-00942')
  const begin = 'SET TRANSACTION READ ONLY'
  // The second rollback is the one that matters: it follows a statement that threw.
  expect(asked).toEqual([begin, notes, 'ROLLBACK', begin, 'SELECT broken', 'ROLLBACK'])
  expect([maxRows, connection.callTimeout]).toEqual([200, statementSeconds * 1000])

  // A stream would have to be read before the next statement.
  const long = 'x'.repeat(longestValue + 100)
  for (const dbType of [oracledb.DB_TYPE_CLOB, oracledb.DB_TYPE_NCLOB, oracledb.DB_TYPE_BLOB]) {
    const { type, converter } = (fetchTypeHandler as (about: object) => oracledb.FetchTypeResponse)({
      dbType,
    })
    expect([oracledb.STRING, oracledb.BUFFER]).toContain(type)
    // Text and bytes alike come in 100 longer than longestValue and leave only one longer.
    expect(converter!(type === oracledb.STRING ? long : Buffer.from(long))).toHaveLength(longestValue + 1)
  }
})
