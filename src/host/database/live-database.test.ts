/*
 * Exercises `LiveDatabase` without a server: `openSession` is mocked, and the fake sessions record
 * what they are asked and how often they are closed. The tests follow connections through reuse,
 * failure, idling and closing, then check how catalogue rows become tables, views, keys and
 * indexes. The last test is apart from this and checks what `loginFor` makes of a host, a port and
 * a certificate path.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { hostForTests } from '../test/host-for-tests'
import { openSession } from './drivers/open-session'
import { LiveDatabase, rowCap } from './live-database'
import { loginFor } from './login-for'

vi.mock('./drivers/open-session', () => ({ openSession: vi.fn() }))
// The mock is shared by the tests, so its calls and its implementation are dropped; otherwise the
// count of opened sessions would carry over.
afterEach(() => {
  vi.useRealTimers()
  vi.mocked(openSession).mockReset()
})

test('a connection that was idle for long ends, but never while it is asked something', async () => {
  vi.useFakeTimers()
  const close = vi.fn()
  const read = vi.fn(async () => ({ columns: [], rows: [] }))
  vi.mocked(openSession).mockResolvedValue({ isAlive: true, catalogue: {}, read, close } as never)
  const database = new LiveDatabase('mysql', {} as never)
  await database.indexes()
  // This leaves 10 of the 60 seconds that an idle connection is kept.
  await vi.advanceTimersByTimeAsync(50_000)

  // Asked at 50 s and answered at 80 s, so the work spans the moment at 60 s when the first timer
  // would have fired.
  read.mockImplementationOnce(async () => {
    await new Promise((done) => setTimeout(done, 30_000))
    return { columns: [], rows: [] }
  })
  const slow = database.indexes()
  await vi.advanceTimersByTimeAsync(30_000)
  await slow
  expect(close, 'a slow answer comes whole').not.toHaveBeenCalled()
  // The idle time starts anew at 80 s and ends at 140 s, before the 150 s reached here. One close
  // and one opening show that the same session answered both questions.
  await vi.advanceTimersByTimeAsync(70_000)
  expect([close.mock.calls.length, vi.mocked(openSession).mock.calls.length]).toEqual([1, 1])
})

/** A database whose catalogue answers these rows, and the connections to it. */
function databaseWith(answers: Record<string, unknown[][]>) {
  const sessions: { isAlive: boolean; close: () => void; asked: unknown[][]; fails?: boolean }[] = []
  // Each catalogue entry is simply its own name, so the "statement" that reaches `read` is the key
  // under which the answer lies.
  const names = Object.fromEntries(Object.keys(answers).map((name) => [name, name]))
  const catalogue = { ...names, toColumn: ([name]: unknown[]) => ({ name }) }
  vi.mocked(openSession).mockImplementation(async () => {
    const session = {
      isAlive: true,
      catalogue,
      asked: [] as unknown[][],
      close: vi.fn(),
      fails: false,
      read: async (...asked: unknown[]) => {
        session.asked.push(asked)
        if (session.fails) throw new Error('It broke off.')
        // A statement without a prepared answer gets one row under two equal column names, which
        // the test of `query` relies on.
        return { columns: ['id', 'id', 'password'], rows: answers[String(asked[0])] ?? [[1, 2, 'x']] }
      },
    }
    sessions.push(session)
    return session as never
  })
  const closed = () => sessions.map(({ close }) => vi.mocked(close).mock.calls.length)
  return { database: new LiveDatabase('mysql', {} as never), sessions, closed }
}

test('a connection is used again while it lives, given up when it fails, and none outlives its database', async () => {
  const { database, sessions, closed } = databaseWith({ indexes: [] })
  await database.indexes()
  await database.indexes()
  expect(sessions).toHaveLength(1)
  // A dead session is passed over, not closed at once; it stays among the idle ones until its
  // timer or `close()` ends it.
  sessions[0]!.isAlive = false
  await database.indexes()
  expect(sessions).toHaveLength(2)
  sessions[1]!.fails = true
  await expect(database.indexes()).rejects.toThrow('broke off')
  expect(closed()[1]).toBe(1)
  // A session in use is not offered to a second caller, so two questions at once need two
  // connections, the third and fourth.
  await Promise.all([database.indexes(), database.indexes()])
  // This question has already taken its session when `close()` runs. `close()` ends only the idle
  // ones, and this one ends after its answer.
  const last = database.indexes()
  database.close()
  await last
  expect(closed()).toEqual([1, 1, 1, 1])
})

// A null schema marks what is the user's own; 'other' stands for somebody else's.
test('who has tables of their own sees these, with what belongs to them', async () => {
  const tables = [
    [null, 'pets', 'COLLATE a'],
    ['other', 'pets', null],
  ]
  const answers = {
    tables,
    views: [
      [null, 'seen'],
      ['other', 'hidden'],
    ],
    foreignKeys: [
      [null, 'pets', 'owner', 'other', 'people', 'id'],
      ['other', 'pets', 'owner', null, 'pets', 'id'],
    ],
    indexes: [
      [null, 'pets', 'both', 'a', 1],
      [null, 'pets', 'both', 'b', 1],
      ['other', 'pets', 'both', 'c', 0],
    ],
  }
  const { database } = databaseWith(answers)
  expect(await database.views()).toEqual(['seen'])
  expect(await database.listTables()).toEqual([{ name: 'pets', otherCollation: 'COLLATE a' }])
  expect(await database.foreignKeys()).toEqual([
    { table: 'pets', column: 'owner', refTable: 'other.people', refColumn: 'id' },
  ])
  // The three rows give two indexes: 'a' and 'b' share table and index name, while the equally
  // named index of `other.pets` stays separate.
  expect(await database.indexes()).toEqual([
    { table: 'pets', columns: ['a', 'b'], unique: true },
    { table: 'other.pets', columns: ['c'], unique: false },
  ])
  // With no table of their own the user gets those of 'other', and then the views of 'other' count
  // instead of their own.
  expect(await databaseWith({ ...answers, tables: [tables[1]!] }).database.views()).toEqual(['other.hidden'])
  database.close()
})

test('a table that was made since the list was read is there, and one that was dropped is not', async () => {
  const answers = { tables: [[null, 'pets', null]], columns: [['id']] }
  const { database } = databaseWith(answers)
  await database.listTables()
  answers.tables.push([null, 'cats', null])
  expect(await database.columns('cats')).toEqual([{ name: 'id' }])
  // 'cats' is still in the remembered list, but no columns come back, so the tables are listed
  // again and the name is missing.
  Object.assign(answers, { tables: [], columns: [] })
  await expect(database.columns('cats')).rejects.toThrow("Table 'cats' doesn't exist")
  database.close()
})

test('a query runs on a connection of its own, which ends whatever becomes of it', async () => {
  const { database, sessions, closed } = databaseWith({})
  const found = await database.query('SELECT * FROM pets')
  expect(found).toMatchObject({ rows: [{ id: 1, password: 'x' }], secretColumns: ['password'] })
  expect(found.columns).toHaveLength(3)
  expect(sessions[0]!.asked).toEqual([['SELECT * FROM pets', { limit: rowCap }]])
  // This is refused before a connection is opened, which is why only two sessions are counted at
  // the end.
  await expect(database.query('DELETE FROM pets')).rejects.toThrow()
  await database.query('SELECT 1')
  expect(closed()).toEqual([1, 1])
})

test('a password leaves this machine only over a sealed line', async () => {
  const { folder } = hostForTests()
  const login = (host: string, more: object = {}) =>
    loginFor({ name: '', dialect: 'mysql', host, ...more } as never, folder)
  const sealed = async (host: string, more?: object) => (await login(host, more)).isEncrypted
  for (const host of ['localhost', 'LOCALHOST', '127.0.0.1', '127.1.2.3', '::1'])
    expect(await sealed(host), host).toBe(false)
  // The last two begin like a loopback address but are names, which may resolve to any machine.
  for (const host of ['db.example', '10.0.0.1', '127.example', '127.0.0.1.evil.example'])
    expect(await sealed(host), host).toBe(true)
  expect(await sealed('localhost', { tls: 'required' })).toBe(true)
  expect(await login('a', { port: 0 })).toMatchObject({ port: 3306, trustServerCertificate: false })
  await expect(login('a', { caPath: '/gone.pem' })).rejects.toThrow('certificate file')
})
