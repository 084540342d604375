// @vitest-environment jsdom
import { expect, test } from 'vitest'
import { documentRecords } from '../records/document-records'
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
