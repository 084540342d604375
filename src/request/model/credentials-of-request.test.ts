import { expect, test } from 'vitest'
import type { AuthConfig } from './auth/auth-config'
import { addressWithoutSignIn, carriesCredentials, readSentFields } from './credentials-of-request'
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

const oauth2 = { authUrl: 'https://a.test/in', tokenUrl: 'https://a.test/token', scope: 'read' }

test.each<[AuthConfig, object]>([
  [
    { type: 'apikey', key: 'sid', in: 'cookie', value: 'abc' },
    { type: 'apiKey', in: 'cookie', name: 'sid' },
  ],
  [
    { type: 'oauth2', oauth2: { ...oauth2, grantType: 'implicit' } },
    { type: 'oauth2', flows: { implicit: { authorizationUrl: oauth2.authUrl, scopes: { read: '' } } } },
  ],
])('who was told to sign in by %j is described as %j', (auth, scheme) => {
  const { proofs } = readSentFields({ url: 'https://a.test', parameters: [], values: {} }, auth)
  expect(proofs.map((proof) => proof.scheme)).toEqual([scheme])
})

test.each([
  ['abc', true, true],
  ['abc', false, false],
  ['', true, false],
])('a request with the token "%s" (sent: %s) signs in: %s', (value, enabled, isSignedIn) => {
  const name = 'Authorization'
  const request = {
    url: 'https://a.test',
    parameters: [{ name, in: 'header' }],
    values: { [parameterKey('header', name)]: { value, enabled } },
  }
  expect(carriesCredentials(request)).toBe(isSignedIn)
})

test('what signs in leaves the address that a document shows, and the rest stays', () => {
  const url = 'https://ann:word@a.test/x?page=2&api_key=abc123&token_v2=k2Nb7mWq4RjT&csrf_token=q7Rt9vBx#top'
  expect(addressWithoutSignIn(url)).toBe('https://a.test/x?page=2&csrf_token=q7Rt9vBx#top')
  expect(addressWithoutSignIn('https://a.test/x?api_key=abc123')).toBe('https://a.test/x')
})
