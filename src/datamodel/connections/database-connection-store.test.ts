// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from 'vitest'
import type { Services } from '../../bridge/services'
import type { LiveTableName } from '../core/live/live-table'
import { liveContextBlock } from './live-context'

type Host = Services['databaseApi']

const shop = { id: 'shop', name: 'Shop', dialect: 'mysql', host: 'localhost' } as const
const columns = [{ name: 'id', dataType: 'int', nullable: false, isPrimaryKey: true }]
const rows = [{ id: 1, note: null, text: 'x'.repeat(61), user_pass: '$2b$10$abc' }]

const serving = (tables: LiveTableName[], more?: Partial<Host>): Host => ({
  drivers: async () => ({ success: true, drivers: ['mysql'] }),
  testConnection: async () => ({ success: true, serverVersion: '8' }),
  vault: async () => ({ success: true, isInKeyStore: true }),
  listProfiles: async () => ({ success: true, profiles: [shop] }),
  saveProfile: async ({ id = 'new', ...profile }) => ({ success: true, profile: { ...profile, id } }),
  deleteProfile: async () => ({ success: true }),
  listTables: async () => ({ success: true, tables }),
  tableColumns: vi.fn<Host['tableColumns']>(async () => ({ success: true, columns })),
  listForeignKeys: async () => ({ success: true, foreignKeys: [] }),
  listIndexes: async () => ({ success: true, indexes: [] }),
  tableSample: vi.fn<Host['tableSample']>(async () => ({ success: true, rows })),
  query: async () => ({
    success: true,
    rows,
    secretColumns: [],
    columnsOut: Object.keys(rows[0]!),
    rowCount: 1,
    capped: 200,
  }),
  ...more,
})

/** The application after its start, with such a host. */
async function start(host: Host) {
  vi.resetModules()
  window.databaseApi = host
  const { useDatabaseConnectionStore } = await import('./database-connection-store')
  return useDatabaseConnectionStore.getState
}

const tables = (count: number): LiveTableName[] =>
  Array.from({ length: count }, (_, index) => ({ schema: 'shop', name: `t${index}` }))

beforeEach(() => localStorage.clear())

test('a connection that another one overtakes changes nothing', async () => {
  let answerFirst = (_: { success: true; tables: LiveTableName[] }) => {}
  const first = new Promise<{ success: true; tables: LiveTableName[] }>((resolve) => (answerFirst = resolve))
  const state = await start(
    serving([], {
      listTables: async (id) => (id === 'slow' ? first : { success: true, tables: [{ name: 'users' }] }),
    }),
  )
  const overtaken = state().connect('slow')
  expect(await state().connect('shop')).toEqual({ ok: true })
  answerFirst({ success: true, tables: [] })
  expect(await overtaken).toEqual({ ok: false, error: 'Connection changed.' })
  expect(state()).toMatchObject({
    activeProfileId: 'shop',
    status: 'connected',
    remoteTables: [{ name: 'users' }],
  })
})

test('what was asked of the connection before comes too late, whatever it was', async () => {
  let answer = () => {}
  const later = new Promise<void>((resolve) => (answer = resolve))
  const slowly =
    <Answer>(value: Answer) =>
    (id: string) =>
      id === 'shop' ? later.then(() => value) : Promise.resolve(value)
  const users = { name: 'users' }
  const listTables = vi.fn<Host['listTables']>(async () => ({ success: true, tables: [users] }))
  const state = await start(
    serving([], {
      listTables,
      tableColumns: slowly({ success: true as const, columns }),
      tableSample: slowly({ success: true as const, rows }),
      listForeignKeys: slowly({ success: true as const, foreignKeys: [{} as never] }),
    }),
  )
  await state().connect('shop')
  const { ensureColumns, loadSample, ensureForeignKeys, refresh } = state()
  const asked = [ensureColumns(users), loadSample(users), ensureForeignKeys()]
  listTables.mockImplementationOnce(slowly({ success: true as const, tables: [{ name: 'of the shop' }] }))
  const refreshed = refresh()
  await state().connect('other')
  const before = state()
  answer()
  expect(await Promise.all(asked)).toEqual([undefined, undefined, []])
  await refreshed
  expect(state()).toEqual(before)
})

test('the last connection that worked is remembered, until the user leaves or deletes it', async () => {
  const host = serving([], {
    listTables: async (id) =>
      id === 'shop' ? { success: true, tables: [] } : { success: false, error: 'connect ECONNREFUSED' },
  })
  await (await start(host))().connect('shop')
  const state = await start(host)
  expect(state()).toMatchObject({ activeProfileId: 'shop', status: 'idle' })

  const error = 'Connection refused. Check that the database is running and the port is correct.'
  expect(await state().connect('other')).toEqual({ ok: false, error })
  expect(state()).toMatchObject({ activeProfileId: 'other', status: 'error', error })
  expect((await start(host))().activeProfileId).toBe('shop')

  await state().connect('shop')
  await state().deleteProfile('shop')
  expect(state()).toMatchObject({ activeProfileId: null, status: 'idle' })
  expect((await start(host))().activeProfileId).toBeNull()
})

test('what was asked of a database is no answer of the next one', async () => {
  const late = [{ name: 'old', dataType: 'int', nullable: true, isPrimaryKey: false }]
  const waiting: (() => void)[] = []
  const slowly = <Answer>(answer: Answer) => new Promise<Answer>((done) => waiting.push(() => done(answer)))
  const state = await start(
    serving([{ name: 'users' }], {
      tableColumns: (id) =>
        id === 'first'
          ? slowly({ success: true, columns: late })
          : Promise.resolve({ success: true, columns }),
      tableSample: (id) =>
        id === 'first' ? slowly({ success: true, rows }) : Promise.resolve({ success: true, rows: [] }),
      listForeignKeys: () =>
        slowly({ success: true, foreignKeys: [{ table: 'a', column: 'b', refTable: 'c', refColumn: 'd' }] }),
    }),
  )
  await state().connect('first')
  const table = { name: 'users' }
  const asked = [state().ensureColumns(table), state().loadSample(table), state().ensureForeignKeys()]
  await state().connect('second')
  expect(await state().ensureColumns(table)).toEqual(columns)
  for (const answer of waiting) answer()
  await Promise.all(asked)
  const { columnsByTable, samplesByTable, remoteForeignKeys } = state()
  expect([...columnsByTable.values(), ...samplesByTable.values(), remoteForeignKeys]).toEqual([columns, []])
})

test('columns are read once for each connection, also when that failed', async () => {
  const tableColumns = vi.fn<Host['tableColumns']>(async (_, table) =>
    table === 'gone'
      ? { success: false, error: "Table 'shop.gone' doesn't exist" }
      : { success: true, columns },
  )
  const state = await start(serving([], { tableColumns }))
  expect(await state().ensureColumns({ name: 'users' })).toBeUndefined()
  await state().connect('shop')
  const users = () => state().ensureColumns({ name: 'users' })
  expect(await Promise.all([users(), users()])).toEqual([columns, columns])
  await state().ensureColumns({ name: 'gone' })
  expect(await state().ensureColumns({ name: 'gone' })).toBeUndefined()
  expect(state().columnErrors.get('gone')).toBe('No table named “shop.gone” exists on this database yet.')
  expect(tableColumns).toHaveBeenCalledTimes(2)

  await state().connect('shop')
  await users()
  expect(tableColumns).toHaveBeenCalledTimes(3)
})

test('what somebody else changes meanwhile shows when it is asked for', async () => {
  let live = [{ name: 'users' }]
  let known = columns
  const host = serving([], {
    listTables: async () => ({ success: true, tables: live }),
    tableColumns: async () => ({ success: true, columns: known }),
  })
  const state = await start(host)
  await state().connect('shop')
  const [users] = state().remoteTables
  await state().ensureColumns(users!)
  known = [...columns, { ...columns[0]!, name: 'email' }]
  await state().refresh(users)
  expect(state().columnsByTable.get('users')).toEqual(known)
  expect(host.tableSample).toHaveBeenCalledTimes(1)
  live = []
  await state().refresh(users)
  expect(state()).toMatchObject({ status: 'connected', remoteTables: [], columnsByTable: new Map() })
  live = [{ name: 'users' }]
  await state().refresh()
  expect(state().remoteTables).toEqual(live)
})

test('sample rows are read again only by force', async () => {
  const host = serving([])
  const state = await start(host)
  await state().connect('shop')
  await state().loadSample({ name: 'users' })
  expect(await state().loadSample({ name: 'users' })).toEqual(rows)
  expect(host.tableSample).toHaveBeenCalledTimes(1)
  await state().loadSample({ name: 'users' }, 20, true)
  expect(host.tableSample).toHaveBeenCalledTimes(2)
})

test('connections that could not be read are not gone', async () => {
  const listProfiles = vi.fn<Host['listProfiles']>(async () => ({
    success: false,
    error: 'File is damaged.',
  }))
  const state = await start(serving([], { listProfiles }))
  listProfiles.mockResolvedValueOnce({ success: true, profiles: [shop] })
  await state().hydrate()
  await state().hydrate()
  expect(state()).toMatchObject({ profiles: [shop], error: 'File is damaged.' })
})

test('the assistant is told of twenty tables, those it names first, and of no value', async () => {
  const state = await start(serving(tables(25)))
  await state().hydrate()
  await state().connect('shop')
  expect(await state().ensureAiContext()).toBe('')
  state().setAiContextEnabled(true)
  const text = await state().ensureAiContext(['T24', 'nothing', 'shop.t24'])
  const [header, first, ...others] = text.split('\n\n')
  expect(header).toContain('from the connected mysql database "Shop"')
  expect(first).toBe(
    [
      'Table shop.t24 (columns: id int PK NOT NULL)',
      'Shapes of sample rows (up to 5; "a" stands for any letter, "9" for any digit):',
      '  id | note | text | user_pass',
      `  9 | NULL | ${'a'.repeat(30)}… | $9a$99$aaa`,
    ].join('\n'),
  )
  expect(others).toHaveLength(19)
  expect(await state().ensureAiContext(['t3'])).toBe(text)
  // Who switches it off and on again wants it to look anew.
  for (const on of [false, true]) state().setAiContextEnabled(on)
  expect((await state().ensureAiContext(['t3'])).split('\n\n')[1]).toMatch(/^Table shop.t3 /)
})

test('of a name in any script, the assistant is told only how long it is', () => {
  const names = ['Łucja', '李小龍', '佐々木 サーラ', 'محمد ٤٢', 'דוד', 'राम', '김철수', 'ǅ', 'Zoe\u0308']
  const block = liveContextBlock({ name: 'users' }, [], [Object.fromEntries(names.entries())])
  expect(block.split('\n').at(-1)).toBe('  Aaaaa | aaa | aaa aaa | aaaa 99 | aaa | aaa | aaa | a | Aaaa')
})

test('a context that the user forbids while it is built is told to nobody', async () => {
  const state = await start(serving(tables(2)))
  await state().connect('shop')
  state().setAiContextEnabled(true)
  const building = state().ensureAiContext()
  expect(state().aiContextLoading).toBe(true)
  state().setAiContextEnabled(false)
  expect(await building).toBe('')
  expect(state()).toMatchObject({ aiContextSnapshot: '', aiContextLoading: false })
})
