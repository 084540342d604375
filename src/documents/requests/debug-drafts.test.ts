// @vitest-environment jsdom
import { IDBFactory } from 'fake-indexeddb'
import { beforeEach, expect, test, vi } from 'vitest'
import { newPage } from '../test/new-page'

/** What a new page finds. */
async function open() {
  const records = await newPage('d1')
  return { records, ...(await import('./debug-drafts')), ...(await import('./auth-storage')) }
}
beforeEach(() => void vi.stubGlobal('indexedDB', new IDBFactory()))

const operation = {
  summary: 'List',
  responses: {},
  'x-mcp': { endpoint: 'http://me:s3cret@a.example/mcp', env: { API_KEY: 's3cret', HOME: '/home/me' } },
  'x-korrindal-request': { url: 'https://me:s3cret@a.example/pets', headers: '{"Cookie":"s3cret"}' },
}
const { 'x-mcp': mcp, 'x-korrindal-request': request } = operation

test('a draft stays in memory whole, and in storage without credentials', async () => {
  const page = await open()
  page.writeDebugDraft('d1', '/pets', 'get', operation)
  expect(page.readDebugDraft('d1', '/pets', 'GET')).toEqual({
    request,
    summary: 'List',
    protocol: { 'x-mcp': mcp },
  })
  page.moveDebugDraft('d1', { path: '/pets', method: 'get' }, { path: '/dogs', method: 'get' })
  for (const path of ['/pets', '/dogs'])
    expect(JSON.stringify(page.records.get(`d1/request/GET ${path}`)), path).not.toContain('s3cret')

  const next = await open()
  const stored = {
    request: { url: 'https://a.example/pets', headers: '{"Cookie":""}' },
    summary: 'List',
    protocol: { 'x-mcp': { endpoint: 'http://a.example/mcp', env: { API_KEY: '', HOME: '/home/me' } } },
  }
  expect(next.readDebugDraft('d1', '/pets', 'get')).toEqual(stored)
  next.moveDebugDraft('d1', { path: '/pets', method: 'get' }, { path: '/animals', method: 'get' })
  const third = await open()
  expect(third.readDebugDraft('d1', '/animals', 'get')).toEqual({
    ...stored,
    request: { ...stored.request, url: 'https://a.example/animals' },
  })
  third.forgetDebugDraft('d1', '/pets', 'get')
  expect((await open()).readDebugDraft('d1', '/pets', 'get')).toBeNull()
})

test('memory holds the hundred drafts that were written last, credentials included', async () => {
  const { moveDebugDraft, readDebugDraft, writeDebugDraft } = await open()
  const write = (path: string) => writeDebugDraft('d1', path, 'get', operation)
  for (let index = 0; index < 100; index++) write(`/${index}`)
  write('/0')
  write('/new')
  moveDebugDraft('d1', { path: '/new', method: 'get' }, { path: '/newer', method: 'get' })
  const found = ['/0', '/1', '/2', '/3', '/new', '/newer'].filter((path) =>
    readDebugDraft('d1', path, 'get')?.request?.url?.includes('s3cret'),
  )
  expect(found).toEqual(['/0', '/3', '/new', '/newer'])
})

test('authentication is stored without its secrets', async () => {
  const { readStoredAuth, storeAuth, records } = await open()
  const auth = { type: 'basic', username: 'me', password: 's3cret' } as const
  storeAuth('d1/auth/pets', auth)
  expect(readStoredAuth('d1/auth/pets')).toEqual(auth)
  expect(readStoredAuth('d1/auth/other')).toBeUndefined()
  const kept = { type: 'basic', username: 'me', forgotten: ['password'] }
  expect(records.get('d1/auth/pets')).toEqual(kept)
  await records.fill('d2')
  expect(readStoredAuth('d1/auth/pets'), 'when another document is opened').toEqual(auth)
  await records.forget('d1')
  expect(readStoredAuth('d1/auth/pets'), 'when its document has gone').toBeUndefined()
  storeAuth('d1/auth/pets', auth)
  expect((await open()).readStoredAuth('d1/auth/pets')).toEqual(kept)
})
