import { expect, test } from 'vitest'
import { checkSecrets } from './check-secrets'
import type { RequestContext } from './request-context'

const secret = (name: string, value = '') => ({
  id: name,
  name,
  value,
  scope: 'globals',
  enabled: true,
  secret: true,
})

function missing(request: object, more: object = {}): string | undefined {
  const empty = { url: 'https://a.test', body: '', headersText: '{}', values: {}, protocolConfig: {} }
  const context = {
    request: { ...empty, scripts: { before: '', after: '' }, ...request },
    protocol: 'http',
    auth: { type: 'none' },
    variables: [],
    t: (_: string, { name }: { name: string }) => name,
    ...more,
  }
  try {
    checkSecrets(context as unknown as RequestContext)
    return undefined
  } catch (error) {
    return (error as Error).message
  }
}

const row = (place: string, name: string, more: object) => ({
  values: { [JSON.stringify([place, name])]: { enabled: true, value: '', ...more } },
})

test.each<[string, string | undefined, object, object?]>([
  ['a key that was typed before a restart', 'X-Key', row('header', 'X-Key', { isForgotten: true })],
  [
    'one in a row that is switched off',
    undefined,
    row('header', 'X-Key', { isForgotten: true, enabled: false }),
  ],
  ['one in the address', 'api_key', { url: 'https://a.test/?page=&api_key=' }],
  ['one among the additional headers', 'X-Api-Key', { headersText: '{"X-Id": "", "X-Api-Key": ""}' }],
  ['a variable without a value', 'token', { body: '{{token}}' }, { variables: [secret('token')] }],
  [
    'one that another value names',
    'inner',
    { url: '{{outer}}' },
    { variables: [secret('outer', '{{inner}}'), secret('inner', ' ')] },
  ],
  [
    'one with a namesake that has a value',
    undefined,
    { body: '{{a}}' },
    { variables: [secret('a'), secret('a', '1')] },
  ],
  [
    'one that is switched off',
    undefined,
    { body: '{{a}}' },
    { variables: [{ ...secret('a'), enabled: false }] },
  ],
  ['one that nobody names', undefined, {}, { variables: [secret('a')] }],
  [
    'one that a script may fill',
    undefined,
    { body: '{{a}}', scripts: { before: 'pm.environment.set("a", login())', after: '' } },
    { variables: [secret('a')] },
  ],
  [
    'one of a request that goes out as it is',
    undefined,
    { body: '{{a}}' },
    { variables: [secret('a')], isAsItIs: true },
  ],
])('%s: missing is %s', (_, name, request, more) => {
  expect(missing(request, more)).toBe(name)
})

test.each<[object, string | undefined]>([
  [{ args: ['--dir', '/data', '--token=<api-token>'] }, 'api-token'],
  [{ args: ['<folder>'] }, 'folder'],
  [{ args: ['a<b>c'], env: { LANG: '', DEBUG: '1' } }, undefined],
  [{ args: [], env: { LANG: '', API_KEY: '' } }, 'API_KEY'],
  [{ env: { API_KEY: 'k' } }, undefined],
])('a program of this machine with %j lacks %s', (config, name) => {
  const protocolConfig = { transport: 'stdio', command: 'serve', ...config }
  expect(missing({ protocolConfig }, { protocol: 'mcp' })).toBe(name)
})
