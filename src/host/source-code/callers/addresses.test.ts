import { expect, test } from 'vitest'
import { addressesIn } from './addresses'

const read = (text: string) =>
  [...addressesIn(text)].map(({ parts, after }) => `${after} ${parts.map((part) => part ?? '{}').join('/')}`)

test.each([
  ['curl http://localhost:8080/shop/orders/17/lines', 'server shop/orders/{}/lines'],
  ['CMD wget localhost:5000/api/version || exit 1', 'server api/version'],
  [`get(f"/api/users/{user['id']}/posts")`, 'nothing api/users/{}/posts'],
  ['GET {{host}}/api/users', 'unknown api/users'],
  ['POST /api/users HTTP/1.1', 'nothing api/users'],
  ['get("/api/users/" + id)', 'nothing api/users/{}'],
])('%s', (text, address) => expect(read(text)).toEqual([address]))

test('what only looks like an address is none', () => {
  const text = `import a from '../model/users'; see https://pages.others.org/docs/users <b>/</b> src/a/b a / b / c`
  expect(read(text)).toEqual([])
})
