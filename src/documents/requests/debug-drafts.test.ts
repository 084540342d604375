// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from 'vitest'

const key = 'korrindal.debug.v1:["d1","/pets","GET"]'
const authKey = 'korrindal.auth:d1:/pets:get'

/** What a new page finds. */
async function open() {
  vi.resetModules()
  return { ...(await import('./debug-drafts')), ...(await import('./auth-storage')) }
}
beforeEach(() => localStorage.clear())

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
  expect(localStorage.getItem(key)).not.toContain('s3cret')

  const next = await open()
  const stored = {
    request: { url: 'https://a.example/pets', headers: '{"Cookie":""}' },
    summary: 'List',
    protocol: { 'x-mcp': { endpoint: 'http://a.example/mcp', env: { API_KEY: '', HOME: '/home/me' } } },
  }
  expect(next.readDebugDraft('d1', '/pets', 'get')).toEqual(stored)
  next.moveDebugDraft('d1', { path: '/pets', method: 'get' }, { path: '/animals', method: 'get' })
  expect((await open()).readDebugDraft('d1', '/animals', 'get')).toEqual({
    ...stored,
    request: { ...stored.request, url: 'https://a.example/animals' },
  })
  localStorage.setItem(key, '{')
  expect(next.readDebugDraft('d1', '/pets', 'get')).toBeNull()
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

test('authentication is stored without its secrets, also what was stored before', async () => {
  localStorage.setItem(authKey, '{"type":"bearer","token":"s3cret"}')
  localStorage.setItem('korrindal.auth:broken', 's3cret')
  const { readStoredAuth, storeAuth } = await open()
  expect({ ...localStorage }).toEqual({ [authKey]: '{"type":"bearer"}' })
  const auth = { type: 'basic', username: 'me', password: 's3cret' } as const
  storeAuth('d1:/pets:get', auth)
  expect(readStoredAuth('d1:/pets:get')).toEqual(auth)
  expect(readStoredAuth('d1:/other:get')).toBeUndefined()
  expect((await open()).readStoredAuth('d1:/pets:get')).toEqual({ type: 'basic', username: 'me' })
})
