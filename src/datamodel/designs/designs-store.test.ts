// @vitest-environment jsdom
import { IDBFactory } from 'fake-indexeddb'
import { beforeEach, expect, test, vi } from 'vitest'
import { fingerprint } from '../../base/fingerprint'
import { newPage } from '../../documents/test/new-page'
import type { DatabaseDesign } from '../core/design/database-design'

/**
 * The store's key for the document `shop`; the same design is stored under `shop/design/mysql`.
 */
const key = 'shop:mysql'

/**
 * The summary tells versions apart, and the description gives them size where a test needs it.
 */
const design = (summary: string, description = ''): DatabaseDesign => ({
  version: 1,
  summary,
  assumptions: [],
  tables: [
    {
      name: 'users',
      description,
      columns: [
        {
          name: 'id',
          type: 'integer',
          format: 'int64',
          primaryKey: true,
          nullable: false,
          unique: false,
          description: '',
        },
      ],
      indexes: [],
    },
  ],
})

/** The store as a new page makes it, after `stored` was kept. */
async function start(stored?: object) {
  // The record is written by one page before the page for `shop` is made. The store is imported
  // last, inside the function, because it hooks itself up to the records while it loads.
  const records = await newPage()
  if (stored) records.keep('shop/design/mysql', stored)
  await records.written()
  await newPage('shop')
  const { useDataModelDesignsStore } = await import('./designs-store')
  return useDataModelDesignsStore.getState
}

// A new database for each test, so that no stored record carries over.
beforeEach(() => void vi.stubGlobal('indexedDB', new IDBFactory()))

test('each change of design or document is a version, and the first one stays the baseline', async () => {
  const state = await start()
  const numbers = () => state().designs[key]!.history!.map(({ number }) => number)
  // Confirming for a key without a design makes no record.
  state().confirmBaseline(key, 'none')
  expect(state().designs).toEqual({})

  state().save(key, design('one'), 'a')
  // Same plan and same text: nothing new to number.
  state().save(key, design('one'), 'a')
  expect(numbers()).toEqual([1])
  // The plan is unchanged here, but the document's text differs, and that alone makes a version.
  state().save(key, design('one'), 'b')
  state().save(key, design('two'), 'b')
  expect(numbers()).toEqual([1, 2, 3])
  expect(state().designs[key]).toMatchObject({
    sourceFingerprint: fingerprint('b'),
    baseline: { summary: 'one' },
    baselineConfirmed: false,
    autoUpdate: false,
  })

  // Whoever ran an older version says so when the next one is there already.
  const { history } = state().designs[key]!
  // The numbers are places in `history`, counted from 0: place 2 is version 3 and place 1 is
  // version 2. The second round shows that the baseline can also go back.
  for (const [version, summary] of [[2, 'two'] as const, [1, 'one'] as const]) {
    state().confirmBaseline(key, history![version]!.id)
    const { baseline, baselineConfirmed, baselineRevisionId } = state().designs[key]!
    expect([baseline.summary, baselineConfirmed, baselineRevisionId]).toEqual([
      summary,
      true,
      history![version]!.id,
    ])
  }

  // The plan is checked before the state is set, so a refused one leaves the history alone.
  expect(() => state().save(key, { ...design('x'), tables: [] }, 'b')).toThrow('Expected 1–100 tables.')
  expect(numbers()).toEqual([1, 2, 3])
})

test('old versions go, their numbers stay', async () => {
  const state = await start()
  const numbers = () => state().designs[key]!.history!.map(({ number }) => number)
  // One save more than is kept: version 1 goes, and 2 to 26 remain under their old numbers.
  for (let version = 1; version <= 26; version++) state().save(key, design(`${version}`), 'a')
  expect([numbers().length, numbers()[0], numbers().at(-1)]).toEqual([25, 2, 26])
  // Size counts as well as number. These are versions 27 and 28, and together they are too long,
  // so all before 28 go; the newest stays, however big it is here.
  for (const version of [1, 2]) state().save(key, design(`${version}`, 'x'.repeat(300_000)), 'a')
  expect(numbers()).toEqual([28])
  // Versions 29 to 31 are smaller: the last two fit together, while 29 goes along with 28.
  for (const version of [1, 2, 3]) state().save(key, design(`${version}`, 'x'.repeat(100_000)), 'a')
  expect(numbers()).toEqual([30, 31])
})

test('a record from before there were versions has one', async () => {
  // This shape holds the source text itself and has neither history nor baseline. Reading it
  // replaces the text with its fingerprint.
  const old = { plan: design('old'), source: 'text', updatedAt: '2024-01-01T00:00:00.000Z' }
  const state = await start(old)
  expect(state().designs[key]).toMatchObject({ sourceFingerprint: fingerprint('text'), autoUpdate: false })
  expect(state().designs[key]).not.toHaveProperty('source')
  state().save(key, design('new'), 'text')
  // The old plan becomes version 1 under the fixed id `legacy`, so the next save continues with 2.
  expect(state().designs[key]!.history!.map(({ id, number }) => [id === 'legacy', number])).toEqual([
    [true, 1],
    [false, 2],
  ])
})

test('a design comes back with its versions, which are kept as changes', async () => {
  const long = 'x'.repeat(20_000)
  const state = await start()
  state().save(key, design('one', long), 'a')
  state().confirmBaseline(key, state().designs[key]!.history![0]!.id)
  for (const version of ['two', 'three', 'four']) state().save(key, design(version, long), 'a')
  const before = state().designs[key]!
  const records = await newPage('shop')
  // Four versions with 20,000 characters each would take over 80,000 if written in full. Staying
  // below 25,000 means that the long description is stored about once.
  expect(JSON.stringify(records.get('shop/design/mysql')).length).toBeLessThan(25_000)
  const { useDataModelDesignsStore } = await import('./designs-store')
  expect(useDataModelDesignsStore.getState().designs[key]).toEqual(before)
})

test('what cannot be read stays as it is, and is set aside when its place is needed', async () => {
  // The store reports the unreadable record on the console, which is expected here.
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const bad = {
    plan: design('bad'),
    sourceFingerprint: 'f',
    updatedAt: 'now',
    history: [{ id: 'a', number: 1.5 }],
  }
  const state = await start(bad)
  expect(state().designs).toEqual({})
  // Failing to read a record must not write to its place.
  expect((await newPage('shop')).get('shop/design/mysql')).toEqual(bad)

  const { useDataModelDesignsStore } = await import('./designs-store')
  // The new design needs the place of the bad record, which therefore moves to an `aside` record
  // first.
  useDataModelDesignsStore.getState().save(key, design('new'), 'a')
  const { keptRecords } = await import('../../documents/records/kept-records')
  await newPage()
  expect([...(await keptRecords.read(['aside'], 'shop')).values()]).toEqual([bad])
})

test('a design that comes late is a version beside ours, which stays the latest', async () => {
  const state = await start()
  state().save(key, design('ours'), 'a')
  const late = { plan: design('theirs'), sourceFingerprint: 'f', updatedAt: '2026-01-01' }
  const records = await newPage()
  // Each `aside` record names the place it was meant for. The one for `mysql` meets a design of
  // ours, while the one for `sqlite` finds its place free.
  records.keep('shop/aside/x', { key: 'shop/design/mysql', value: late })
  records.keep('shop/aside/y', { key: 'shop/design/sqlite', value: late })
  // The second start checks that the late design is not added once more.
  for (let start = 0; start < 2; start++) {
    await newPage('shop')
    const { useDataModelDesignsStore } = await import('./designs-store')
    const { designs } = useDataModelDesignsStore.getState()
    // Theirs is added as version 2 and ours is then saved again as 3, which keeps ours at the end.
    expect(designs[key]!.history!.map(({ number, plan }) => [number, plan.summary])).toEqual([
      [1, 'ours'],
      [2, 'theirs'],
      [3, 'ours'],
    ])
    expect([designs[key]!.plan.summary, designs['shop:sqlite']!.plan.summary]).toEqual(['ours', 'theirs'])
  }
})
