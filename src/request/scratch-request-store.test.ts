// @vitest-environment jsdom
import { IDBFactory } from 'fake-indexeddb'
import { beforeEach, expect, test, vi } from 'vitest'
import { newPage } from '../documents/test/new-page'
import type { ScratchRequestStore } from './scratch-request-store'

/** The store as a new page makes it, from what its browser keeps. */
async function open() {
  const records = await newPage('d1')
  const { findScratchRequest, useScratchRequestStore } = await import('./scratch-request-store')
  const titles = (requests: ScratchRequestStore['drafts']) =>
    (requests.d1 ?? []).map(({ title }) => title).join()
  return {
    records,
    store: useScratchRequestStore.getState,
    find: (id: string) => findScratchRequest(useScratchRequestStore.getState(), id),
    shown: () => {
      const { drafts, byDocument } = useScratchRequestStore.getState()
      return [titles(drafts), titles(byDocument)]
    },
  }
}
beforeEach(() => void vi.stubGlobal('indexedDB', new IDBFactory()))

test('a draft is kept when saved, copied within its list, and gone when removed', async () => {
  const { store, find, shown } = await open()
  const kept = store().add('d1', 'grpc')
  const draft = store().addDraft('d1', 'websocket')
  expect(kept.messages).toMatchObject([{ name: 'Message 1', type: 'json', body: '{}' }])
  expect(shown()).toEqual(['New WebSocket operation', 'New gRPC operation'])

  const copy = store().duplicate('d1', draft.id)!
  expect([copy, find(draft.id)!].map(({ operation }) => operation.summary)).toEqual([
    'New WebSocket operation copy',
    'New WebSocket operation',
  ])
  expect(store().duplicate('d2', draft.id)).toBeNull()
  expect(store().saveDraft(draft.id)).toMatchObject({ id: draft.id, saved: true })
  expect(store().saveDraft(draft.id)).toBe(find(draft.id))
  expect(shown()).toEqual(['New WebSocket operation copy', 'New gRPC operation,New WebSocket operation'])

  store().remove(copy.id)
  store().remove(kept.id)
  expect(shown()).toEqual(['', 'New WebSocket operation'])
  store().addExisting('d1', { ...draft, title: 'Again' })
  store().addExisting('d1', { ...copy, title: 'Found', documentId: 'other' })
  expect(shown()).toEqual(['', 'New WebSocket operation,Found'])
  store().clearDocument('d1')
  expect([shown(), store().duplicate('d1', draft.id), store().saveDraft(draft.id)]).toEqual([
    ['', ''],
    null,
    null,
  ])
})

test('what was typed before the requests of its document were read stays', async () => {
  const { records, store, find } = await open()
  const { id } = store().add('d2', 'http')
  const auth = { type: 'basic', username: 'me', password: 's3cret' } as const
  store().update(id, { auth })
  await records.fill('d2')
  expect(find(id)!.auth).toEqual(auth)
})

test('quick requests survive a restart, typed credentials do not', async () => {
  const first = await open()
  const { id, request, operation } = first.store().addDraft('d1', 'websocket')
  first.store().updateRequest(id, {
    url: 'wss://me:s3cret@a.example/live?access_token=s3cret&room=1',
    headers: JSON.stringify({ Authorization: 'Bearer s3cret', 'X-Api-Key': '{{key}}', Accept: 'text/plain' }),
    values: {
      '["query","api_key"]': { value: 's3cret', enabled: true },
      '["header","Authorization"]': { value: 'Bearer {{token}}', enabled: true },
      '["cookie","sid"]': { value: 's3cret', enabled: false },
      '["query","page"]': { value: 2, enabled: true },
    },
  })
  first.store().update(id, {
    auth: { type: 'basic', username: 'me', password: 's3cret' },
    operation: {
      ...operation,
      'x-websocket': { url: 'wss://me:s3cret@a.example', headers: { Cookie: 's3cret' } },
    },
  })
  expect(first.find(id)!.request.url).toContain('s3cret')
  const next = await open()
  expect(JSON.stringify(next.records.get(`d1/quick/${id}`))).not.toContain('s3cret')
  const found = next.find(id)!
  expect(found.request).toEqual({
    ...request,
    url: 'wss://a.example/live?access_token=&room=1',
    headers: '{"Authorization":"","X-Api-Key":"{{key}}","Accept":"text/plain"}',
    values: {
      '["query","api_key"]': { value: '', enabled: true, isForgotten: true },
      '["header","Authorization"]': { value: 'Bearer {{token}}', enabled: true },
      '["cookie","sid"]': { value: '', enabled: false, isForgotten: true },
      '["query","page"]': { value: 2, enabled: true },
    },
  })
  expect(found.auth).toEqual({ type: 'basic', username: 'me', forgotten: ['password'] })
  expect(found.operation['x-websocket']).toEqual({ url: 'wss://a.example', headers: { Cookie: '' } })
})

test('each quick request is a record of its own, in the order of their making', async () => {
  const first = await open()
  const a = first.store().add('d1', 'http')
  await new Promise((resolve) => setTimeout(resolve, 2))
  const b = first.store().addDraft('d1', 'grpc')
  first.store().saveDraft(b.id)
  const again = await open()
  expect(again.shown()).toEqual(['', 'New HTTP operation,New gRPC operation'])
  const keep = vi.spyOn(again.records, 'keep')
  again.store().update(a.id, { title: 'Mine' })
  again.store().remove(b.id)
  expect(keep.mock.calls.map(([key, value]) => [key, value !== undefined])).toEqual([
    [`d1/quick/${a.id}`, true],
    [`d1/quick/${b.id}`, false],
  ])
  expect((await open()).shown()).toEqual(['', 'Mine'])
})
