// @vitest-environment jsdom
import { expect, test } from 'vitest'
import type { Services } from '../../bridge/services'
import type { LiveTableName } from '../core/live/live-table'
import { captureCatalogSnapshot } from './catalog-snapshot'

/**
 * The one column list is shared by the fake replies and the expected results.
 */
const columns = [{ name: 'id', isPrimaryKey: true }]

/**
 * Installs a database host whose replies depend on the qualified table name: `shop.secret` is
 * denied each time, `shop.bare` succeeds without columns, and other tables have one column.
 */
function serve(tables: LiveTableName[]) {
  const host: Partial<Services['databaseApi']> = {
    listTables: async () => ({ success: true, tables }),
    tableColumns: async (_, table) =>
      table === 'shop.secret'
        ? { success: false, error: 'SELECT command denied' }
        : { success: true, columns: table === 'shop.bare' ? [] : columns },
    listForeignKeys: async () => ({ success: true, foreignKeys: [] }),
    listIndexes: async () => ({ success: true, indexes: [] }),
  }
  window.databaseApi = host as Services['databaseApi']
}

const named = (...names: string[]) => names.map((name) => ({ schema: 'shop', name }))

test('a catalogue is read whole', async () => {
  serve(named('users', 'orders'))
  // A partial match, because `capturedAt` comes from the clock.
  expect(await captureCatalogSnapshot('p')).toMatchObject({
    profileId: 'p',
    tables: [
      { schema: 'shop', name: 'users', columns },
      { schema: 'shop', name: 'orders', columns },
    ],
  })
})

test('a table that is not ours to read is there all the same', async () => {
  serve(named('secret', 'users'))
  const { tables } = await captureCatalogSnapshot('p')
  // The hidden table keeps its place: the result follows the order of the listing, not that of the
  // replies. It is refused twice, first among the others and then alone, and may be hidden because
  // `users` could be read.
  expect(tables).toEqual([
    { schema: 'shop', name: 'secret', columns: [], isHidden: true },
    { schema: 'shop', name: 'users', columns },
  ])
})

// Each row breaks one rule. 501 names are one over the limit. `orders` and `Orders` are the same
// once in lower case. A denied table is an error when no other can be read. A table without
// columns is no denial, so it fails the whole reading though `users` is fine.
test.each([
  [
    'more than 500 tables',
    named(...Array.from({ length: 501 }, (_, index) => `t${index}`)),
    'The database has more than 500 tables. Use a scoped database profile for a complete comparison.',
  ],
  [
    'a name in two schemas',
    [...named('orders'), { schema: 'old', name: 'Orders' }],
    'Ambiguous table name Orders across schemas. Use a database profile scoped to one schema.',
  ],
  ['no table that is ours to read', named('secret'), 'Could not read shop.secret: SELECT command denied'],
  [
    'a table without columns',
    named('bare', 'users'),
    'Could not read shop.bare: column metadata unavailable',
  ],
])('or not at all: %s', async (_, tables, message) => {
  serve(tables)
  await expect(captureCatalogSnapshot('p')).rejects.toThrow(message)
})

test('whoever stops waiting stops the reading', async () => {
  serve(named('users'))
  const reading = new AbortController()
  const snapshot = captureCatalogSnapshot('p', reading.signal)
  // The list of tables has been asked for by now, so it is the check after that reply which
  // throws.
  reading.abort()
  await expect(snapshot).rejects.toMatchObject({ name: 'AbortError' })
})
