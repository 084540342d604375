import { expect, test } from 'vitest'
import { removed } from '../../../openapi/secrets/stand-in'
import { restoreSecrets } from './restore-secrets'

const keys = [
  { name: 'shop', role: 'admin', token: 'q7Rt9vBx' },
  { name: 'bank', role: 'admin', token: 'w8Yk3nPd' },
]
const seen = keys.map((key) => ({ ...key, token: removed }))
const [shop, bank] = seen as [object, object]

test.each([
  ['as they were', seen, keys],
  ['in another order', [bank, shop], keys.toReversed()],
  ['but for one', [bank], [keys[1]]],
  ['with a new one between', [shop, { name: 'new', token: removed }, bank], [keys[0], undefined, keys[1]]],
  ['with a new role', [shop, { ...bank, role: 'guest' }], [keys[0], { ...keys[1], role: 'guest' }]],
  // Nobody can tell whose it is, and a wrong one lets a stranger in.
  ['of whom only the role is told', [{ role: 'admin', token: removed }], [undefined]],
])('items that a model writes back %s have their own secrets, or none', (_, value, expected) => {
  const path = ['x-keys']
  const [op] = restoreSecrets([{ op: 'replace', path, value }], { 'x-keys': keys })
  expect(op!.value).toEqual(expected.map((item, place) => item ?? value[place]))
})
