/*
 * Checks how typed texts become start options, which of them are refused, and which routes of a
 * document can have their answer changed.
 */
import { expect, test } from 'vitest'
import { mockableRoutes } from './mockable-routes'
import { startOptions } from './start-options'

const t = ((key: string, values = {}) => `${key} ${JSON.stringify(values)}`) as never
const empty = { port: '', basePath: ' ', latencyMs: '', overrides: {} }
const override = (status: string, body: string) => ({ ...empty, overrides: { 'GET /a': { status, body } } })

// Blank fields leave no option behind. Numbers may be written in several ways, and 12.7 is cut to
// 12 where rounding would give 13. A body that parses as JSON is written anew without spaces;
// other text goes as plain text.
test.each([
  [empty, {}],
  [
    { ...empty, port: '８０.0', latencyMs: '12.7' },
    { port: 80, latencyMs: 12 },
  ],
  [
    { ...empty, port: '1e3', basePath: ' /v1 ' },
    { port: 1000, basePath: '/v1' },
  ],
  [override(' ', ' '), {}],
  [override('', ' {"a": 1} '), { overrides: { 'GET /a': { body: '{"a":1}', media: 'application/json' } } }],
  [override('', '5'), { overrides: { 'GET /a': { body: '5', media: 'application/json' } } }],
  [
    override('404', 'hello'),
    { overrides: { 'GET /a': { status: 404, body: 'hello', media: 'text/plain; charset=utf-8' } } },
  ],
])('%j becomes %j', (form, options) => {
  expect(startOptions(form, t)).toEqual(options)
})

// Number('0x50') would be 80 in JavaScript, yet that spelling is refused.
test.each([
  [{ ...empty, port: '0', latencyMs: 'x' }, 'errPort'],
  [{ ...empty, port: '0x50' }, 'errPort'],
  [{ ...empty, latencyMs: '10001' }, 'errLatency'],
  [override('abc', ''), 'errStatus {"route":"GET /a"}'],
])('%j is refused', (form, problem) => {
  expect(() => startOptions(form, t)).toThrow(`mockServer.${problem}`)
})

test('answers can be changed where there is one answer, and HTTP', () => {
  const get = (responses: object, more = {}) => ({ get: { responses, ...more } })
  const paths = {
    '/a': get({ 404: {}, 201: {}, default: {} }),
    '/default': get({ default: {}, '2XX': {} }),
    '/events': get({ 200: { content: { 'Text/Event-Stream': {} } } }),
    '/socket': get({ 200: {} }, { 'x-protocol': 'websocket' }),
    'x-other': get({ 200: {} }),
  }
  // For /a the 201 wins over 404 and default. The rest fall away: no exact status, an event
  // stream, a WebSocket, a key that is no path.
  expect(mockableRoutes({ paths })).toEqual([{ key: 'GET /a', method: 'GET', path: '/a', status: 201 }])
})
