import { expect, test } from 'vitest'
import type { OpenApiDocument } from '../../openapi/document'
import { completeNames } from '../../openapi/edit/complete-names'
import { folderBeside, folderFrom } from './folder-paths'
import { isOfScan, withStateOfCode } from './state-of-code'

test.each([
  ['/shop/openapi.yaml', '/shop', '.'],
  ['/shop/docs/openapi.yaml', '/shop/server', '../server'],
  ['/home/me/openapi.yaml', '/home/me/code/shop', 'code/shop'],
  ['C:\\shop\\docs\\openapi.yaml', 'C:\\shop\\server', '../server'],
])('%s names the folder %s for everybody', (file, folder, named) => {
  expect(folderFrom(file, folder)).toBe(named)
  expect(folderBeside(file, named)).toBe(folder)
})

test('what is no file yet lies nowhere', () => {
  expect([folderBeside('', '.'), folderBeside('', '/shop')]).toEqual(['', '/shop'])
})

test('new operations have names of their own, and their tags are declared; what is there stays', () => {
  const before = {
    tags: [{ name: 'pets', description: 'Mine' }],
    paths: { '/pets': { get: { tags: ['old'] } } },
  }
  const document = {
    ...before,
    paths: {
      ...before.paths,
      '/pets/{id}': { get: { tags: ['pets'] }, delete: { operationId: 'getPetsById', tags: ['admin'] } },
    },
  }
  expect(completeNames(document as OpenApiDocument, before as OpenApiDocument)).toEqual({
    tags: [...before.tags, { name: 'admin' }],
    paths: {
      ...before.paths,
      '/pets/{id}': {
        get: { operationId: 'getPetsById_2', tags: ['pets'] },
        delete: document.paths['/pets/{id}'].delete,
      },
    },
  })
})

test('a tag goes with its last operation, unless something is said of it or it never had one', () => {
  const [bare, described, planned] = [{ name: 'a' }, { name: 'b', description: 'Mine' }, { name: 'later' }]
  const tagged = (...tags: string[]) => ({ '/x': { get: { operationId: 'x', tags } } })
  const before = { tags: [bare, described, planned], paths: tagged('a', 'b') } as OpenApiDocument
  const after = completeNames({ ...before, paths: tagged('c') } as OpenApiDocument, before)
  expect(after.tags).toEqual([described, planned])
})

test('a document that came back from a repository is told from the one that the last scan went into', () => {
  const scanned = (fingerprint: string) => ({
    routes: [{ key: 'GET /pets/{}', fingerprint, method: 'GET', path: '/pets/{id}' }],
  })
  const written = withStateOfCode({ paths: { '/pets/{name}': { get: {} } } } as OpenApiDocument, scanned('a'))
  expect([scanned('a'), scanned('b')].map((sidecar) => isOfScan(written, sidecar))).toEqual([true, false])
  // Somebody has taken it out by hand.
  expect(isOfScan({ paths: {} } as OpenApiDocument, scanned('b'))).toBe(true)
})
