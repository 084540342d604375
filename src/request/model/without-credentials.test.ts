/*
 * Pins what a kept request loses and what it retains. Each row sends one parameter through
 * requestWithoutCredentials and then checks that holdsCredentials agrees with whether the value
 * changed. The last test does the same for addresses, once in a request and once in a protocol's
 * settings.
 */
import { expect, test } from 'vitest'
import { parameterKey } from './saved-debug-request'
import {
  holdsCredentials,
  protocolsWithoutCredentials,
  requestWithoutCredentials,
} from './without-credentials'

// The last column is the value that remains, so a row whose last two columns match expects no
// change. The same made-up id is blanked as a cookie but kept as a path parameter, because looking
// random counts for cookies only.
test.each([
  ['cookie', 'lang', 'de', 'de'],
  ['cookie', 'theme', 'dark', 'dark'],
  ['cookie', 'sid', 'abcdef', ''],
  ['cookie', 'id', '9f8a7b6c5d4e3f2a', ''],
  ['cookie', 'id', '{{session}}', '{{session}}'],
  ['header', 'Cookie', 'lang=de; sid=abc; t=9f8a7b6c5d4e3f2a', 'lang=de; sid=; t='],
  ['header', 'Accept-Language', 'de', 'de'],
  ['header', 'X-Api-Key', 'k', ''],
  ['header', 'Authorization', 'Bearer t', ''],
  ['query', 'page_token', 'abc', 'abc'],
  ['path', 'id', '9f8a7b6c5d4e3f2a', '9f8a7b6c5d4e3f2a'],
])('of the %s %s: %s a restart finds "%s"', (place, name, value, kept) => {
  const request = { values: { [parameterKey(place, name)]: { value, enabled: true } } }
  const isForgotten = kept !== value
  // An untouched entry must come back without any isForgotten key: toEqual would not accept one
  // that is false.
  expect(Object.values(requestWithoutCredentials(request).values)).toEqual([
    { value: kept, enabled: true, ...(isForgotten && { isForgotten }) },
  ])
  expect(holdsCredentials(request)).toBe(isForgotten)
})

test('an address is kept without who signs in with it, and without its key', () => {
  // The password contains a colon itself, so everything between the scheme and the @ has to go.
  // The host's port, the harmless query parameter and the fragment must survive.
  const url = 'https://me:pa:ss@a.test:8080/x?page=2&api_key=k#top'
  expect(requestWithoutCredentials({ url }).url).toBe('https://a.test:8080/x?page=2&api_key=#top')
  const agent = (agentCardUrl: string) => ({ 'x-a2a': { agentCardUrl } })
  expect(protocolsWithoutCredentials(agent(url))).toEqual(agent('https://a.test:8080/x?page=2&api_key=#top'))
})
