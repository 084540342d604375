/*
 * Checks how operations are found, written and removed in a path item, whether they stand beside
 * its other members or under `additionalOperations`, and how methods are shown and recognised in
 * text. Malformed containers and names are part of the input, since path items come from documents
 * that people write.
 */
import { expect, test } from 'vitest'
import type { PathItem } from './document'
import { isKnownMethodName, methodBadge, methodMentionPattern, protocolBadge } from './method'
import {
  deleteOperation,
  getOperation,
  listOperationMethods,
  operationKeyPath,
  setOperation,
  withOperation,
} from './path-item'

test('lists standard operations first, then additional ones under their own names', () => {
  // `put` is a list and `Link` a text, so neither is an operation; "bad key" is no method token,
  // and `Post` names a standard method in the wrong place. `get` comes before `patch` although it
  // is written after it.
  const pathItem = {
    summary: 'Pets',
    patch: {},
    get: {},
    put: [],
    additionalOperations: { COPY: {}, Post: {}, 'bad key': {}, Link: 'text' },
  }
  expect(listOperationMethods(pathItem)).toEqual(['get', 'patch', 'copy'])
  expect(listOperationMethods([pathItem])).toEqual([])
})

test('finds an additional operation in any spelling, and writes a new one in upper case', () => {
  const pathItem = { additionalOperations: { Copy: { summary: 'Copies' } } }
  // An existing key keeps its spelling, or a change would add a second COPY beside Copy.
  expect(operationKeyPath('copy', pathItem)).toEqual(['additionalOperations', 'Copy'])
  expect(operationKeyPath('copy')).toEqual(['additionalOperations', 'COPY'])
  expect(getOperation(pathItem, 'COPY')).toEqual({ summary: 'Copies' })
  // Asking for the key of an invalid method throws, but looking up its operation just finds
  // nothing.
  expect(() => operationKeyPath('GET /x')).toThrow(new TypeError('Invalid HTTP method: GET /x'))
  expect(getOperation(pathItem, 'GET /x')).toBeUndefined()
  // A plain property read would return the inherited prototype here.
  expect(getOperation({ additionalOperations: {} }, '__proto__')).toBeUndefined()
})

test('sets and deletes operations where they belong', () => {
  // The list is no usable container, so the first additional method has to replace it with an
  // object.
  const pathItem: PathItem = { additionalOperations: [] as never }
  setOperation(pathItem, 'QUERY', { summary: 'q' })
  setOperation(pathItem, 'copy', { summary: 'c' })
  setOperation(pathItem, 'link', { summary: 'l' })
  expect(pathItem).toEqual({
    query: { summary: 'q' },
    additionalOperations: { COPY: { summary: 'c' }, LINK: { summary: 'l' } },
  })
  deleteOperation(pathItem, 'Copy')
  expect(pathItem.additionalOperations).toEqual({ LINK: { summary: 'l' } })
  // The last additional operation takes its empty container along.
  deleteOperation(pathItem, 'link')
  deleteOperation(pathItem, 'query')
  expect(pathItem).toEqual({})
})

test('withOperation leaves its input alone', () => {
  // Writing to a frozen object throws in a module, so a change to either level of the input would
  // fail the test.
  const pathItem = Object.freeze({ get: {}, additionalOperations: Object.freeze({ COPY: {} }) })
  expect(withOperation(pathItem, 'link', {})).toEqual({
    get: {},
    additionalOperations: { COPY: {}, LINK: {} },
  })
  expect(withOperation(undefined, 'get', { summary: 'new' })).toEqual({ get: { summary: 'new' } })
})

test('badges and mentions of methods', () => {
  // Blanks around the name are dropped and unknown names cut to four letters. "constructor" would
  // find an inherited member if the badges were looked up carelessly in a plain object.
  expect([' Delete ', 'patch', 'propfind', 'constructor'].map(methodBadge)).toEqual([
    'DEL',
    'PAT',
    'PROP',
    'CONS',
  ])
  // For event streams the badge shows the method that was passed along.
  expect([protocolBadge('sse', 'post'), protocolBadge(' WebSocket '), protocolBadge('a2a')]).toEqual([
    'POST',
    'WS',
    'A2A',
  ])
  // An unfamiliar method counts when written in capitals, not in mixed case.
  expect(['GET', 'get', 'FOO', 'Foo', 'GET /'].map(isKnownMethodName)).toEqual([
    true,
    true,
    true,
    false,
    false,
  ])
  // Neither the comma nor the ideographic full stop may become part of a path.
  const text = 'call GET /pets/{id}, then POST /pets。 '
  expect([...text.matchAll(methodMentionPattern())].map((match) => match.slice(1))).toEqual([
    ['GET', '/pets/{id}'],
    ['POST', '/pets'],
  ])
})
