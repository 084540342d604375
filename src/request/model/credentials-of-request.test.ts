import { expect, test } from 'vitest'
import { addressWithoutSignIn, readSentFields } from './credentials-of-request'
import { parameterKey } from './saved-debug-request'

test.each([
  ['header', 'authorization', 'Bearer abc', ['bearerAuth']],
  ['header', 'Authorization', '{{key}}', ['Authorization']],
  ['header', 'X-Page', '1', ['basicAuth']],
  ['cookie', 'sid', 'abc', ['basicAuth', 'sid']],
  ['query', 'api_key', 'abc', ['basicAuth', 'api_key']],
])('with a user in its address and the %s %s: %s a request signs in by %j', (place, name, value, proofs) => {
  const found = readSentFields({
    url: 'https://ann:word@a.test/pets',
    parameters: [{ name, in: place }],
    values: { [parameterKey(place, name)]: { value, enabled: true } },
  })
  expect(found.proofs.map((proof) => proof.name)).toEqual(proofs)
  expect(JSON.stringify(found)).not.toMatch(/word|abc/)
})

test('what signs in leaves the address that a document shows, and the rest stays', () => {
  const url = 'https://ann:word@a.test/x?page=2&api_key=abc123&csrf_token=q7Rt9vBx#top'
  expect(addressWithoutSignIn(url)).toBe('https://a.test/x?page=2&csrf_token=q7Rt9vBx#top')
  expect(addressWithoutSignIn('https://a.test/x?api_key=abc123')).toBe('https://a.test/x')
})
