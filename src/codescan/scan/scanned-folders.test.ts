// @vitest-environment jsdom
import { expect, test } from 'vitest'
import { useDocumentStore } from '../../documents/use-document-store'
import { documentFrom, rememberFolder, withFolder } from './scanned-folders'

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
  rememberFolder('mine', '/cats')
  expect(await idFrom('/cats')).toBe('mine')
  expect(withFolder({}, 'api', '/shop/new')).toEqual({ 'x-korrindal-scan': { root: '../new' } })
})
