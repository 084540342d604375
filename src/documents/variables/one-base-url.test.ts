/*
 * Compares two states of an environment, each made from an address and a variable's value. Where
 * the two were equal, a change to one must reach the other; where they differed, nothing follows.
 */
import { expect, test } from 'vitest'
import type { Variable } from '../../request/model/variables'
import { withOneBaseUrl } from './one-base-url'

const environments = (url: string, value: string, more: Partial<Variable> = {}) => ({
  servers: [
    { id: 'dev', name: 'Dev', url },
    { id: 'other', name: '', url: 'http://a' },
  ],
  variables: [
    {
      id: 'v',
      name: 'baseUrl',
      value,
      scope: 'environment',
      serverId: 'dev',
      enabled: true,
      ...more,
    } as const,
  ],
})

test.each([
  ['its variable', environments('http://a', 'http://b'), 'http://b'],
  ['its address', environments('http://b', 'http://a'), 'http://b'],
  ['neither', environments('http://a', 'http://a'), undefined],
  ['a variable that is switched off', environments('http://a', 'http://b', { enabled: false }), undefined],
])('who changes %s of an environment changes both', (_, now, expected) => {
  const change = withOneBaseUrl(now, environments('http://a', 'http://a'))
  // The change holds only the list that has to follow, so it is laid over `now`: when the variable
  // was changed, only `servers` is replaced.
  const { servers, variables } = { ...now, ...change }
  expect(change && [servers[0]!.url, variables[0]!.value]).toEqual(expected && [expected, expected])
})

test('an address and a variable that were never the same stay apart', () => {
  expect(withOneBaseUrl(environments('http://b', 'x'), environments('http://a', 'x'))).toBeUndefined()
})
