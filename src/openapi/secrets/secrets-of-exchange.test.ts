/*
 * Checks which values of a request and its answer count as credentials. Messages made by hand go
 * through credentialsOf, which gathers from addresses, headers and bodies into one list without
 * duplicates; the last test calls secretsWithin directly. Most cases compare the whole list, so a
 * harmless value that slips in fails them as a missed secret does.
 */
import { expect, test } from 'vitest'
import { credentialsOf } from './secrets-of-exchange'
import { secretsWithin } from './secrets-within'

test('what lets somebody in is known once it was sent or handed out', () => {
  const sent = {
    url: 'https://a.test/orders?page=2&api_key=c0ffee5eed77',
    headers: {
      Authorization: 'Bearer 12|q61xZ8vNpR4tYwK',
      'X-Shop': '9fKq2vN7pL4m',
      'X-Auth': 'swordfish',
      'X-Region': 'eu-west-1a',
      Cookie: 'sid=s3ss10nOfAna; theme=dark',
      'User-Agent': 'Mozilla/5.0 (X11; Linux x86_64)',
      'X-Request-Id': '808989fd-3a6e-4af2-b607-737323a176f6',
      'Content-Type': 'multipart/form-data; boundary=x7Kq2vN9pL4m',
    },
    body: '{"user":"ana","password":"Tr0ub4dor&3","page":2}',
  }
  const answer = {
    headers: { 'Set-Cookie': ['visit=v4Nd8sKq1Zx; Path=/', 'lang=en'], ETag: 'W/"5f3a9c1d7e"' },
    body: '{"data":{"access_token":"u4Hg6tFc9XzV","refresh_token":"canary-12-refresh","order":"ord-2024-7f3a"}}',
  }
  const found = credentialsOf(sent, answer)
  for (const secret of [
    ...['c0ffee5eed77', '12|q61xZ8vNpR4tYwK', '9fKq2vN7pL4m', 'swordfish', 's3ss10nOfAna', 'Tr0ub4dor&3'],
    ...['v4Nd8sKq1Zx', 'u4Hg6tFc9XzV', 'canary-12-refresh'],
  ]) {
    expect(found).toContain(secret)
  }
  // The cookie header is also kept whole, beside its session value, and the "dark$" in the pattern
  // lets exactly that entry through. The agent, region, ids, boundary and ETag must be absent.
  expect(found.filter((value) => /Mozilla|west|808989fd|boundary|5f3a9c|ord-|dark$/.test(value))).toEqual([
    'sid=s3ss10nOfAna; theme=dark',
  ])
  const empty = { headers: {}, body: '{"token":"u4Hg6tFc9XzV","next":null,"ids":[null,1]}' }
  expect(credentialsOf(null, empty)).toEqual(['u4Hg6tFc9XzV'])
  // Ten characters repeated 300 times make 3000, which stays under the limit of 4000 that
  // credentialsOf sets for a result.
  const long = 'q7Rt9vBx2L'.repeat(300)
  expect(credentialsOf(null, { headers: {}, body: JSON.stringify({ refresh_token: long }) })).toEqual([long])
  // An answer without blanks is no key by that.
  expect(credentialsOf(null, { headers: {}, body: '<a><b>order-7f3a</b></a>' })).toEqual([])
  // The line break at the end is trimmed before the body is searched for blanks, so the key still
  // counts as the whole answer.
  expect(credentialsOf(null, { headers: {}, body: '12|q61xZ8vNpR4tYwK\n' })).toEqual(['12|q61xZ8vNpR4tYwK'])
})

// URLSearchParams turns the "+" of the form back into a blank, so both bodies give the same
// phrase.
test.each([
  '{"user":"ana","login":{"password":"violet harbour"},"token":"bitcoin"}',
  'user=ana&password=violet+harbour&token=bitcoin',
])('words that were typed as a password are known: %s', (body) => {
  expect(credentialsOf({ headers: {}, body }, null)).toEqual(['violet harbour'])
  // So are those that a server has put together, but an answer also says what is wrong with one.
  const made = { apiKey: 'pineapple-trolley-moon', kind: 'fruit-and-transport' }
  expect(credentialsOf(null, { headers: {}, body: JSON.stringify(made) })).toEqual([made.apiKey])
  expect(credentialsOf(null, { headers: {}, body: '{"password":"too easy to guess"}' })).toEqual([])
})

test.each([
  ['/auth/jwt', { access: 'u4Hg6tFc9XzV', refresh: 'q7Rt9vBx2LmZ', user_id: 'k2Nb7mWq4RjT' }],
  ['/me/2fa', { codes: ['u4h6-tf9x', 'q7r9-bx2l'], created: '2026-01-02' }],
  ['/me', { token: 'u4Hg6tFc9XzV', refresh: 'q7Rt9vBx2LmZ', user: { card: 'k2Nb7mWq4RjT' } }],
])('what %s hands out lets somebody in, whatever it is called', (path, body) => {
  const answer = { headers: {}, body: JSON.stringify(body) }
  const found = credentialsOf({ url: `https://a.test${path}`, headers: {} }, answer)
  // The secrets must come first in each row: flattening spreads the two codes, and the slice drops
  // the id, date or nested user after them.
  expect(found).toEqual(Object.values(body).flat().slice(0, 2))
  const listed = { headers: {}, body: JSON.stringify([{ page: 1 }, body]) }
  expect(credentialsOf({ url: `https://a.test${path}`, headers: {} }, listed), 'in a list').toEqual(found)
  // JSON.stringify leaves out a member that is undefined. Without a token beside it, and at an
  // address that is no sign-in, "refresh" gives nothing.
  const order = JSON.stringify({ ...body, token: undefined })
  expect(credentialsOf({ url: 'https://a.test/orders', headers: {} }, { headers: {}, body: order })).toEqual(
    [],
  )
})

// A member called "value" is judged by its row's "name", or else its "key", so "colour" keeps its
// value out.
test('a row says by its name, or by its key, that its value is a secret', () => {
  const rows = [
    { name: 'password', value: 'Tr0ub4dor&3' },
    { key: 'door_password', value: 'Sw0rdfish&4' },
    { key: 'colour', value: 'Gr33n&5' },
  ]
  expect(secretsWithin({ rows })).toEqual(['Tr0ub4dor&3', 'Sw0rdfish&4'])
})
