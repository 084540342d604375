/*
 * Checks the viewer's reading side: whole documents go through `loadApiReference`, and the record
 * it gives is handed on to the tree, the reading order and the finder. The protocol helpers and
 * the status order are tried on their own, with bare operations that hold just the members in
 * question.
 */
import { expect, test } from 'vitest'
import { loadApiReference } from './load-api-reference'
import { navigationOrder, viewerTree } from './navigation'
import type { ReferenceOperation } from './operations'
import { operationFinder } from './operations'
import { compareStatus } from './response-status'
import { displayEndpoint, eventSchema, viewerProtocolOf } from './viewer-protocol'

const ok = { responses: { 200: { description: 'OK' } } }

test('a text of an older version loads as one of 3.2', async () => {
  const reference = await loadApiReference(
    'openapi: 3.0.3\ninfo: { title: Pets, version: "1" }\npaths:\n  /pets:\n    get: { responses: { "200": { description: OK } } }\n',
  )
  expect(reference).toMatchObject({ error: null, document: { openapi: '3.2.0' }, warnings: [] })
  expect(reference.operations.map(({ id }) => id)).toEqual(['get:/pets'])
  // Untagged operations sit under "Other" here; `viewerTree`, tested below, puts them at the top
  // level instead.
  expect(reference.tree.map(({ id }) => id)).toEqual(['tag:Other'])
})

// Loading does not reject: the failure is a member of the record, and the lists beside it are
// empty.
test.each([
  ['a text', 'openapi: 3.2.0', false, 'Without autoUpgrade, input must be'],
  ['no document', { openapi: '3.2.0' }, true, 'The input is not a valid OpenAPI document'],
])('%s fails as a record', async (_, input, autoUpgrade, message) => {
  const { error, ...rest } = await loadApiReference(input, { autoUpgrade })
  expect(error?.message).toContain(message)
  expect(rest).toEqual({ document: null, operations: [], navigationGroups: [], tree: [], warnings: [] })
})

test('the sections follow the tree; untagged operations stand at its top', async () => {
  const reference = await loadApiReference(
    {
      openapi: '3.2.0',
      info: { title: 'Pets', version: '1' },
      tags: [{ name: 'b' }, { name: 'a' }],
      paths: {
        '/a': { get: { ...ok, tags: ['a', 'b'], summary: 'In both' } },
        '/b': { get: { ...ok, tags: ['b'], summary: 'Another' } },
        '/loose': { get: ok },
        '/hidden': { get: { ...ok, 'x-internal': true } },
      },
    },
    { autoUpgrade: false },
  )
  const tree = viewerTree(reference)
  const names = (nodes = tree): unknown[] =>
    nodes.map(({ name, children }) => (children?.length ? [name, names(children)] : name))
  // Tags keep their declared order, b before a, and an operation with two tags appears under both.
  // The `x-internal` one is absent.
  expect(names()).toEqual([['b', ['Another', 'In both']], ['a', ['In both']], '/loose'])
  // Each operation comes once, at its first place in the tree: "/a" follows "/b" inside b. What
  // the tree leaves out goes last.
  expect(navigationOrder(tree, reference.operations).map(({ path }) => path)).toEqual([
    '/b',
    '/a',
    '/loose',
    '/hidden',
  ])
  expect(operationFinder(reference.operations)(tree.at(-1)!)?.path).toBe('/loose')
})

const stream = (type: string) => ({
  responses: { 200: { content: { [type]: { itemSchema: { title: 'event' } } } } },
})

// A known `x-protocol` wins, then the first configured extension, then the content types. "smoke"
// is unknown, so `x-grpc` decides; a mere mention in a description counts for nothing.
test.each([
  [{ 'x-mcp': {}, 'x-a2a': {} }, 'mcp'],
  [{ 'x-protocol': 'a2a', 'x-mcp': {} }, 'a2a'],
  [{ 'x-protocol': 'smoke', 'x-grpc': {} }, 'grpc'],
  [stream('Text/Event-Stream; charset=utf-8'), 'sse'],
  [{ responses: { 200: { description: 'no text/event-stream' } } }, 'http'],
])('%j is read as %s', (operation, protocol) => {
  expect(viewerProtocolOf(operation)).toBe(protocol)
})

test.each(['text/event-stream', 'Text/Event-Stream; charset=utf-8'])(
  '"%s" tells what an event holds',
  (type) => {
    expect(eventSchema(stream(type))).toEqual({ title: 'event' })
  },
)

// An address of its own is taken whole, without the path. With only a `command`, MCP falls back to
// server and path.
test.each([
  [{}, 'https://a.test/', 'https://a.test/chat'],
  [{ 'x-websocket': {} }, 'https://a.test/', 'wss://a.test/chat'],
  [{ 'x-websocket': { url: 'wss://b.test' } }, 'https://a.test', 'wss://b.test'],
  [{ 'x-mcp': { command: 'npx tools' } }, '', '/chat'],
])('%j on %s is called at %s', (raw, server, endpoint) => {
  expect(displayEndpoint({ raw, path: '/chat' } as ReferenceOperation, server)).toBe(endpoint)
})

test('statuses stand in numeric order, "default" last', () => {
  expect(['default', '404', '2XX', '200'].sort(compareStatus)).toEqual(['200', '2XX', '404', 'default'])
})
