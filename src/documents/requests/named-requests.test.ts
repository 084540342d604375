// @vitest-environment jsdom
import { IDBFactory } from 'fake-indexeddb'
import { expect, test, vi } from 'vitest'
import '../../locales/i18n'
import { documentRecords } from '../records/document-records'
import { newPage } from '../test/new-page'
import { keepNamedRequests, moveNamedRequests, readNamedRequests, readRequestNames } from './named-requests'

test('the named requests of an operation go with it, addresses included, and leave nothing behind', async () => {
  await documentRecords.fill('d')
  const from = { path: '/pets/{id}', method: 'get' }
  const to = { path: '/animals/{id}', method: 'post' }
  const all = [
    { name: 'Rex', request: { url: 'https://a.test/pets/{id}?x=/pets/{id}', method: 'GET' } },
    { name: 'As it is', request: { body: 'b' } },
  ]
  keepNamedRequests('d', from, all as never)
  keepNamedRequests('other', from, all as never)
  expect(readRequestNames('d')).toEqual(new Map([['GET /pets/{id}', 'Rex\nAs it is']]))
  moveNamedRequests('d', from, { ...from, method: 'GET' })
  expect(readNamedRequests('d', from), 'it has not moved').toEqual(all)

  moveNamedRequests('d', from, to)
  expect(readNamedRequests('d', to)).toMatchObject([
    { name: 'Rex', request: { url: 'https://a.test/animals/{id}?x=/pets/{id}', method: 'POST' } },
    { name: 'As it is', request: { body: 'b' } },
  ])
  expect([...readRequestNames('d').keys()]).toEqual(['POST /animals/{id}'])
  expect(readNamedRequests('other', from)).toEqual(all)

  keepNamedRequests('d', to, [])
  expect(readRequestNames('d')).toEqual(new Map())
  moveNamedRequests('d', to, from)
  expect(readNamedRequests('d', from)).toEqual([])
})

test('what another page has saved under a name stands beside what is there, and nothing twice', async () => {
  vi.stubGlobal('indexedDB', new IDBFactory())
  const first = await newPage('shop')
  const named = (name: string, body: string) => ({ name, request: { body } })
  const key = 'shop/named/GET /pets'
  first.keep(key, [named('Rex', 'a'), named('Mia', 'b')])
  first.keep('shop/aside/1', { key, value: [named('Rex', 'other'), named('Mia', 'b'), named('Tom', 'c')] })
  const records = await newPage('shop')
  const { readNamedRequests } = await import('./named-requests')
  const all = readNamedRequests('shop', { path: '/pets', method: 'get' })
  expect(all.map(({ request }) => request!.body)).toEqual(['a', 'b', 'other', 'c'])
  expect(new Set(all.map(({ name }) => name)).size, 'each can be told from the others').toBe(4)
  expect(records.get('shop/aside/1')).toBeUndefined()
})
