/*
 * Checks the helpers around a merge: naming a project folder relative to the document's file,
 * completing operation names and tags, and finding the scan state that a document was last merged
 * with. The state tests stamp a document through `withStateOfCode` and then ask `snapshotFor`
 * whether a given sidecar fits it. The last test goes the whole way: the state that is found
 * supplies the third argument of `mergeScan`.
 */
import { expect, test } from 'vitest'
import type { OpenApiDocument } from '../../openapi/document'
import { completeNames } from '../../openapi/edit/complete-names'
import { folderBeside, folderFrom } from './folder-paths'
import { mergeScan } from './merge-scan'
import type { ScanSidecar } from './records'
import { snapshotFor, withEarlier, withStateOfCode } from './state-of-code'

test.each([
  ['/shop/openapi.yaml', '/shop', '.'],
  ['/shop/docs/openapi.yaml', '/shop/server', '../server'],
  ['/home/me/openapi.yaml', '/home/me/code/shop', 'code/shop'],
  ['C:\\shop\\docs\\openapi.yaml', 'C:\\shop\\server', '../server'],
])('%s names the folder %s for everybody', (file, folder, named) => {
  // The relative name has forward slashes for Windows paths too; the way back must restore the
  // backslashes.
  expect(folderFrom(file, folder)).toBe(named)
  expect(folderBeside(file, named)).toBe(folder)
})

test('what is no file yet lies nowhere', () => {
  // With no file to start from, a relative name gives an empty path, while an absolute one stays
  // as it is.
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
  // The new `get` would be `getPetsById`, but `delete` already has that name, so it gets `_2`.
  // `GET /pets` was there before: it stays without a name, and its tag `old` stays undeclared.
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
  // Tag `a` loses its last operation and goes. `b` loses its own too but has a description, and
  // `later` had none in `before`. `c` is not declared, as its operation is not new.
  const after = completeNames({ ...before, paths: tagged('c') } as OpenApiDocument, before)
  expect(after.tags).toEqual([described, planned])
})

test('a document that came back from a repository is told from the one that the last scan went into', () => {
  const scanned = (fingerprint: string) => ({
    routes: [{ key: 'GET /pets/{}', fingerprint, method: 'GET', path: '/pets/{id}' }],
  })
  const written = withStateOfCode({ paths: { '/pets/{name}': { get: {} } } } as OpenApiDocument, scanned('a'))
  const isKnown = (document: OpenApiDocument, sidecar: ScanSidecar) => !!snapshotFor(document, sidecar)
  expect([scanned('a'), scanned('b')].map((sidecar) => isKnown(written, sidecar))).toEqual([true, false])
  // Somebody has taken it out by hand.
  expect(isKnown({ ...written, paths: {} }, scanned('a'))).toBe(true)
  // An earlier version has written it.
  const { 'x-korrindal-scan': _, ...old } = written
  // Without the stamp the two fingerprints must still be told apart, so recognition cannot rest on
  // that member alone.
  expect([scanned('a'), scanned('b')].map((sidecar) => isKnown(old, sidecar))).toEqual([true, false])
})

test('after an update was undone, a router that the code has renamed still takes along what people wrote', () => {
  const codeAt = (path: string) => {
    const document = { paths: { [path]: { get: { summary: 'Guests' } } } } as OpenApiDocument
    return { routes: [{ key: `GET ${path}`, fingerprint: 'a', method: 'GET', path }], document }
  }
  const [before, now] = [codeAt('/v1/guests'), codeAt('/v2/guests')]
  const mine = {
    paths: { '/v1/guests': { get: { summary: 'Guests', description: 'Mine' } } },
  } as OpenApiDocument
  const written = withStateOfCode(mine, before)
  // The second update finds the code as it was, and leaves the way back open.
  const kept = withEarlier(now, withEarlier(now, before))
  // `before` lies beneath two updates here, and the undone document still has to lead back to it.
  const known = snapshotFor(written, kept)
  expect(known).toEqual(before)
  const { document } = mergeScan(written, now.document, known!.document as OpenApiDocument)
  expect(document.paths).toMatchObject({ '/v2/guests': { get: { description: 'Mine' } } })
  expect(Object.keys(document.paths!)).toEqual(['/v2/guests'])
  // Done again, it is the newer one's.
  expect(snapshotFor(withStateOfCode(document, now), kept)).toBe(kept)
})
