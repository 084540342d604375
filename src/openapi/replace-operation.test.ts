import { expect, test } from 'vitest'
import { parseSpecCached } from './parse-spec'
import { replaceOperationInText } from './replace-operation'

const text = `openapi: 3.1.0
info: {title: T, version: 1.0.0}
paths:
  /pets:
    get:
      summary: old
      responses: {}
    # create a pet
    post:
      responses: {}
    additionalOperations:
      COPY: {summary: copies}
`

test('only the lines of the operation change, again and again', () => {
  const once = replaceOperationInText(text, '/pets', 'get', { summary: 'new', responses: {} })
  expect(once).toBe(text.replace('summary: old', 'summary: new'))
  const twice = replaceOperationInText(once, '/pets', 'POST', { tags: ['a'], responses: {} })
  expect(twice).toBe(
    once.replace('post:\n      responses: {}', 'post:\n      tags:\n        - a\n      responses: {}'),
  )
  expect(replaceOperationInText(twice, '/pets', 'copy', { summary: 'x' })).toBe(twice.replace('copies', 'x'))
})

test('what an edit adds stands where people look for it', () => {
  const put = (members: string) => `paths:\n  /a:\n    put:\n${members.replace(/^/gm, '      ')}\n`
  const old = 'x-first: 1\ndescription: all\nresponses: {}'
  const edited = {
    'x-first': 1,
    description: 'all',
    responses: {},
    'x-new': 2,
    summary: 'Put',
    parameters: [],
  }
  expect(replaceOperationInText(put(old), '/a', 'put', edited)).toBe(
    put('x-first: 1\nsummary: Put\ndescription: all\nparameters: []\nresponses: {}\nx-new: 2'),
  )
})

test('the text is parsed once, and not again after an edit', () => {
  const operation = { summary: 'new', responses: {} }
  const document = parseSpecCached(text)
  const edited = replaceOperationInText(text, '/pets', 'get', operation)
  operation.summary = 'changed later'
  expect(parseSpecCached(text)).toBe(document)
  expect(parseSpecCached(edited)).toMatchObject({ paths: { '/pets': { get: { summary: 'new' } } } })
  expect(document).toMatchObject({ paths: { '/pets': { get: { summary: 'old' } } } })
  parseSpecCached('a: 1')
  parseSpecCached('a: 2')
  expect(parseSpecCached(text)).not.toBe(document)
})

test('fails where there is nothing to replace', () => {
  expect(() => replaceOperationInText(text, '/pets', 'get', [] as never)).toThrow(
    'An endpoint operation must be an object.',
  )
  for (const [path, method] of [
    ['/pets', 'put'],
    ['/cats', 'get'],
    ['toString', 'get'],
    ['/pets', 'GET /'],
  ] as const) {
    expect(() => replaceOperationInText(text, path, method, {})).toThrow('Endpoint no longer exists.')
  }
  expect(() => replaceOperationInText('a: [', '/pets', 'get', {})).toThrow(/unexpected end/)
})
