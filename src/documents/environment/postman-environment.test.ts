import { expect, test } from 'vitest'
import type { Variable } from '../../request/model/variables'
import { exportPostmanEnvironment, parsePostmanEnvironment } from './postman-environment'

const variable = (name: string, value: string, more: Partial<Variable> = {}): Variable => ({
  id: name,
  name,
  value,
  scope: 'environment',
  serverId: 'dev',
  enabled: true,
  ...more,
})

test('an environment leaves without its secrets and comes back with everything else', () => {
  const text = exportPostmanEnvironment({ id: 'dev', name: 'Dev', url: 'https://a.example/v1' }, [
    variable('tenant', 'acme'),
    variable('tenant', 'other', { enabled: false }),
    variable('', ''),
    variable('apiKey', 's3cret'),
    variable('feed', 'https://a.example/feed?key=s3cret'),
    variable('pin', '1234', { secret: true, enabled: false }),
    variable('elsewhere', 'x', { serverId: 'other' }),
    variable('global', 'x', { scope: 'globals', serverId: undefined }),
    variable('former', 'sorrelsoup', { scope: 'globals', serverId: undefined, secret: true, enabled: false }),
    variable('note', 'sorrelsoup'),
  ])
  expect(JSON.parse(text)).toEqual({
    name: 'Dev',
    _postman_variable_scope: 'environment',
    values: [
      { key: 'tenant', value: 'acme', enabled: true, type: 'default' },
      { key: 'tenant', value: 'other', enabled: false, type: 'default' },
      { key: 'apiKey', value: '', enabled: true, type: 'secret' },
      { key: 'feed', value: '', enabled: true, type: 'secret' },
      { key: 'pin', value: '', enabled: false, type: 'secret' },
      { key: 'note', value: '', enabled: true, type: 'secret' },
      { key: 'baseUrl', value: 'https://a.example/v1', enabled: true, type: 'default' },
    ],
  })
  const { environment, variables } = parsePostmanEnvironment(text)
  expect(environment).toMatchObject({ name: 'Dev', url: 'https://a.example/v1' })
  expect(variables.map(({ name, secret, enabled }) => [name, secret, enabled])).toEqual([
    ['tenant', false, true],
    ['tenant', false, false],
    ['apiKey', true, true],
    ['feed', true, true],
    ['pin', true, false],
    ['note', true, true],
    ['baseUrl', false, true],
  ])
  expect(variables.every(({ serverId }) => serverId === environment.id)).toBe(true)
})

test.each([
  ['localhost:3000', 'localhost:3000'],
  ['https://me:s3cret@a.example', ''],
])('of the address %s goes out and comes back: %s', (url, expected) => {
  const text = exportPostmanEnvironment({ id: 'dev', name: '', url }, [])
  expect(parsePostmanEnvironment(text).environment.url).toBe(expected)
  expect(text).not.toContain('s3cret')
})

const file = (values: unknown, more = {}) =>
  JSON.stringify({ _postman_variable_scope: 'environment', values, ...more })
test.each([
  ['names that differ by blanks only', file([{ key: 'a' }, { key: ' a ' }])],
  ['too many values', file(Array.from({ length: 2001 }, (_, index) => ({ key: `k${index}` })))],
  ['a value that is no text', file([{ key: 'a', value: {} }])],
  ['a file of globals', file([], { _postman_variable_scope: 'globals' })],
  ['no JSON', 'name: Dev'],
])('%s are refused', (_, text) => expect(() => parsePostmanEnvironment(text)).toThrow())

test('rows without a name keep nobody from the others', () => {
  const rows = [
    { key: 'a', value: '1' },
    { key: '', value: '2' },
    { key: ' ', value: '3' },
    { key: '', value: '' },
  ]
  expect(parsePostmanEnvironment(file(rows)).variables.map(({ name, value }) => [name, value])).toEqual([
    ['a', '1'],
    ['', '2'],
    ['', '3'],
  ])
})
