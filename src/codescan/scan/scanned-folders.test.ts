// @vitest-environment jsdom
import { expect, test } from 'vitest'
import { useDocumentStore } from '../../documents/use-document-store'
import { documentFrom, folderOf, rememberFolder, withFolder } from './scanned-folders'

/**
 * The folders that exist on the pretended disk. The fake host looks at this variable on each call,
 * so a test moves a folder by assigning a new list.
 */
let there: string[] = []
// Answers with the first asked folder that exists, so the order of the candidates counts. With no
// match `root` is undefined, which `folderOf` hands on as an empty string.
window.codeScanApi = {
  findFolder: async (folders: string[]) => ({
    success: true,
    root: folders.find((one) => there.includes(one)),
  }),
} as unknown as typeof window.codeScanApi

const saved = (id: string, path: string, value = 'openapi: 3.2.0') => ({
  id,
  name: id,
  value,
  path,
  hash: null,
  dirty: false,
  closed: false,
})

test('a colleague finds the document of a folder by what its file says, whoever has scanned it by what was noted here', async () => {
  // The document on the screen is looked at first, but `../client` beside `/shop/docs/other.yaml`
  // leads to `/shop/client`, so the search goes on to `api`.
  const documents = [
    saved('other', '/shop/docs/other.yaml', 'x-korrindal-scan:\n  root: ../client\n'),
    saved('api', '/shop/docs/api.yaml', 'x-korrindal-scan:\n  root: ../server\n'),
    saved('json', '/pets/api.json', '{ "x-korrindal-scan": { "root": "." } }'),
    saved('mine', '/elsewhere/api.yaml'),
  ]
  useDocumentStore.setState({ documents, activeId: 'other' })
  const idFrom = async (root: string) => (await documentFrom(root, null))?.id
  expect([await idFrom('/shop/server'), await idFrom('/pets'), await idFrom('/cats')]).toEqual([
    'api',
    'json',
    undefined,
  ])
  // The text of this document names no folder, so only the note can lead to it.
  rememberFolder('mine', '/cats')
  expect(await idFrom('/cats')).toBe('mine')
  expect(withFolder({}, 'api', '/shop/new')).toEqual({ 'x-korrindal-scan': { root: '../new' } })
})

test('a document is found again after the folder of its code has got another name', async () => {
  const code = (fingerprint: string) => ({
    routes: [{ key: 'GET /', method: 'GET', path: '/', fingerprint }],
  })
  const marks = (fingerprint: string) => `x-korrindal-scan-review:\n  code: ${fingerprint}`
  // The draft has no path, which rules out a folder named in a file: only its note and its
  // fingerprints can find it.
  useDocumentStore.setState({
    documents: [
      { ...saved('draft', ''), path: null, value: marks('1a') },
      saved('api', '/new/docs/api.yaml'),
    ],
    activeId: null,
  })
  rememberFolder('draft', '/old')
  rememberFolder('api', '/old/server')
  const found = async (fingerprint: string) => (await documentFrom('/new', code(fingerprint)))?.id
  // A copy beside it is something else.
  there = ['/old', '/new/server']
  // The fingerprint fits, but `/old` still exists, so `/new` is not taken for the renamed folder.
  expect([await found('1a'), await folderOf('draft', {})]).toEqual([undefined, '/old'])
  there = ['/new/server']
  // Now `/old` is gone and one fingerprint of one is found, which is more than half. No text
  // contains `2b`.
  expect([await found('1a'), await found('2b'), await folderOf('draft', {})]).toEqual([
    'draft',
    undefined,
    '',
  ])
  // The noted `/old/server` is gone, so the way from `/new/docs/api.yaml` decides.
  expect(await folderOf('api', { 'x-korrindal-scan': { root: '../server' } })).toBe('/new/server')
})
