/*
 * Checks which addresses are drawn from lines of shell, code, HTTP and settings, each result
 * flattened into one string so that a whole case fits in a row.
 */
import { expect, test } from 'vitest'
import { addressesIn } from './addresses'

/**
 * An unknown part becomes `{}`, and a missing name or base leaves no gap: `BASE_URL + "/users"`
 * reads `nothing BASE_URL users`.
 */
const read = (text: string) =>
  [...addressesIn(text)].map(({ parts, after, base, name }) =>
    [name && `${name}:`, after, base, parts.map((part) => part ?? '{}').join('/')].filter(Boolean).join(' '),
  )

test.each([
  ['curl http://localhost:8080/shop/orders/17/lines', 'server shop/orders/{}/lines'],
  ['see http://localhost/APPLICATION/users/1', 'server {}/users/{}'],
  ['CMD wget localhost:5000/api/version || exit 1', 'server api/version'],
  [`get(f"/api/users/{user['id']}/posts")`, 'nothing api/users/{}/posts'],
  ['GET {{host}}/api/users', 'unknown host api/users'],
  ['POST /api/users HTTP/1.1', 'nothing api/users'],
  ['get("/api/users/" + id)', 'nothing api/users/{}'],
  ["http.get('../shop-api/cars/' + id)", 'nothing shop-api/cars/{}'],
  ['curl $BASE/users/7', 'nothing BASE users/{}'],
  ['get(BASE_URL + "/users")', 'nothing BASE_URL users'],
  ['"baseUrl": "http://127.0.0.1:8080/shop"', 'baseUrl: server shop'],
  ['VITE_API_URL=/shop/api', 'VITE_API_URL: nothing shop/api'],
  ["const base: string = '/shop'", 'base: nothing shop'],
])('%s', (text, address) => expect(read(text)).toEqual([address]))

test('what only looks like an address is none', () => {
  // The imports climb with `..` as a page's call does, but no `.get(`, `fetch(` or `url =` stands
  // before them.
  const text = `import a from '../model/users'; require('../model/users'); see https://pages.others.org/docs/users <b>/</b> src/a/b a / b / c`
  expect(read(text)).toEqual([])
})
