// @vitest-environment jsdom
import { IDBFactory } from 'fake-indexeddb'
import { expect, test, vi } from 'vitest'
import { findOperationNode, getActiveSpec } from '../documents/active-document/active-spec'
import { documentRecords } from '../documents/records/document-records'
import { operationAuthKey, readStoredAuth, storeAuth } from '../documents/requests/auth-storage'
import { readDebugDraft, writeDebugDraft } from '../documents/requests/debug-drafts'
import { keepNamedRequests, readNamedRequests } from '../documents/requests/named-requests'
import { useDocumentStore } from '../documents/use-document-store'
import { followOperations } from './follow-operations'
import { tabActions, tabsOf } from './tabs/workspace-tabs'

/**
 * Changes the paths of a document and checks that drafts, sign-ins, named requests and open tabs
 * follow the operations. Each test fills the records from a new database, keeps something for an
 * operation, starts following and waits for the marks before it changes a path. It has to stop and
 * await the last writes at its end, as both tests use the same document id.
 */
const facts = { id: 'd', name: 'd', path: null, hash: null, closed: false, dirty: true }
const show = (paths: object) =>
  useDocumentStore.setState({
    documents: [{ ...facts, value: JSON.stringify({ openapi: '3.1.0', paths }) }],
    activeId: 'd',
  })
/**
 * Only get has an operation ID; post has to be recognised without one.
 */
const pets = { get: { operationId: 'pets' }, post: { summary: 'Add' } }

test('what is kept for operations follows them to other paths, there and back, while the document is shown or not', async () => {
  vi.stubGlobal('indexedDB', new IDBFactory())
  await documentRecords.fill('d')
  const signInOf = (path: string) => operationAuthKey('d', { path, method: 'post' })
  // The sign-in and the draft belong to post, the named requests to get, so both operations must
  // have moved.
  const kept = (path: string) => [
    readStoredAuth(signInOf(path))?.username,
    readDebugDraft('d', path, 'post')?.summary,
    readNamedRequests('d', { path, method: 'get' })
      .map(({ name }) => name)
      .join(),
  ]
  show({ '/pets': pets })
  writeDebugDraft('d', '/pets', 'post', { summary: 'Mine' })
  storeAuth(signInOf('/pets'), { type: 'basic', username: 'ann' })
  keepNamedRequests('d', { path: '/pets', method: 'get' }, [{ name: 'All' }])

  let stop = followOperations('d')
  // One mark for get and one for post: by these they are found under another path.
  await vi.waitFor(() => expect(documentRecords.get('d/operations')).toHaveLength(2))
  for (const path of ['/v1/pets', '/pets', '/animals']) {
    // The same operations also stand under /other, so their content alone doesn't decide where
    // things go. The second round leads back to /pets, where the draft was forgotten when it left.
    show({ [path]: pets, '/other': pets })
    await vi.waitFor(() => expect(kept(path)).toEqual(['ann', 'Mine', 'All']))
  }
  stop()
  // Nobody follows now, so the next start has only the stored marks to go by.
  show({ '/api/animals': pets })
  expect(getActiveSpec().documentId).toBe('d')
  stop = followOperations('d')
  await vi.waitFor(() => expect(kept('/api/animals')).toEqual(['ann', 'Mine', 'All']))
  // The sign-in is left out: it is copied to the new place and stays at the old one.
  expect(kept('/animals').slice(1)).toEqual([undefined, ''])
  stop()
  await documentRecords.written()
})

test('what stands at the new place already stays, and a request whose path is being typed stays open', async () => {
  vi.stubGlobal('indexedDB', new IDBFactory())
  await documentRecords.fill('d')
  const names = (path: string) => readNamedRequests('d', { path, method: 'get' }).map(({ name }) => name)
  show({ '/shops': pets })
  for (const path of ['/shops', '/stores']) keepNamedRequests('d', { path, method: 'get' }, [{ name: path }])
  const { openNode } = tabActions('d')
  openNode(findOperationNode(getActiveSpec().whole!, { path: '/shops', method: 'post' })!, 'test', true)
  const places = () =>
    tabsOf('d')
      .getState()
      .tabs.flatMap(({ node }) => node?.metadata?.path ?? [])

  let stop = followOperations('d')
  await vi.waitFor(() => expect(documentRecords.get('d/operations')).toHaveLength(2))
  show({ '/stores': pets })
  await vi.waitFor(() => expect(places()).toEqual(['/stores']))
  // Names were already kept for /stores, so those of /shops stay where they are.
  expect([names('/shops'), names('/stores')]).toEqual([['/shops'], ['/stores']])

  show({ '/sto': { put: { summary: 'Another' } } })
  // Nothing is meant to change, so a waiting check would pass at once; this gives the following a
  // turn first.
  await new Promise(setImmediate)
  expect(places()).toEqual(['/stores'])
  stop()
  // It has gone for good by the next start.
  stop = followOperations('d')
  // Lost tabs are closed only with the first document after a start.
  await vi.waitFor(() => expect(places()).toEqual([]))
  stop()
  await documentRecords.written()
})
