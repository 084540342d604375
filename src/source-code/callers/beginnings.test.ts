/*
 * Turns texts of callers into calls with `addressesIn`, hands them to `beginnings` and compares
 * the start that each route gets. The texts call three of the four routes; the parcels are never
 * called, so their start can only come from their neighbours.
 */
import { expect, test } from 'vitest'
import { addressesIn } from './addresses'
import { beginnings, type Call } from './beginnings'
import type { CalledRoute } from './called-routes'

const paths = ['/orders/{id}/lines', '/orders/{id}/parcels', '/invoices/drafts', '/customers/{id}/addresses']

/** What is found for routes when these texts are read in files of others. */
function found(texts: readonly string[], by: Call['by'] = 'other', lacks?: CalledRoute['lacks']) {
  const routes = paths.map((path) => ({ path, file: 'server/routes.ts', lacks }))
  const calls = texts.flatMap((text) => [...addressesIn(text)].map((one) => ({ ...one, by })))
  const starts = beginnings(routes, calls)
  // The map is keyed by the route objects themselves, so the same ones must be looked up.
  return routes.map((one) => starts.get(one)?.start)
}
const asked = (start: string) =>
  ['/orders/1/lines', '/invoices/drafts', '/customers/2/addresses'].map((path) => `"${start}${path}"`)
const none = paths.map(() => undefined)

test('where callers agree on what stands before some routes of a folder, it stands before all', () => {
  const all = paths.map(() => '/shop/api')
  expect(found(asked('/shop/api'))).toEqual(all)
  expect(found(asked('http://localhost:8080/shop/api'))).toEqual(all)
  // A page may leave out what its client puts before each address.
  expect(found([...asked('/shop/api'), ...asked('{base}')])).toEqual(all)
})

// Three routes against three are no majority: a start needs twice the routes of the next one, and
// four times those called on a server without it.
test.each<[string, Parameters<typeof found>]>([
  ['the server is called without it', [[...asked('/shop'), ...asked('http://localhost:8080')]]],
  ['two beginnings are called', [[...asked('/shop'), ...asked('/store')]]],
  ['too few say it', [asked('/shop').slice(1)]],
  ['it is a place in a page', [asked('/shop'), 'page']],
  ['it is where another route begins', [asked('/customers')]],
  ['nobody knows what it is', [asked('/{shop}'), 'other', 'beginning']],
])('nothing stands before them if %s', (_, call) => expect(found(...call)).toEqual(none))

test('few words are enough for what is known to be missing', () => {
  // Two called routes suffice here instead of three, and as their first parts differ, they speak
  // for the orders, too.
  expect(found(asked('/shop').slice(1), 'other', 'beginning')).toEqual(paths.map(() => '/shop'))
})

test('a route that says the beginning itself has no other before it', () => {
  // Paths are compared in lower case, so `/API/old` already holds `/api`. That `api` is also a
  // route's first part does not rule it out as a start, as it would `customers`.
  const routes = [...paths, '/API/old'].map((path) => ({ path, file: 'server/routes.ts' }))
  const calls = asked('/api').flatMap((text) =>
    [...addressesIn(text)].map((one) => ({ ...one, by: 'other' as const })),
  )
  const starts = beginnings(routes, calls)
  expect(routes.map((one) => starts.get(one)?.start)).toEqual([...paths.map(() => '/api'), undefined])
})
