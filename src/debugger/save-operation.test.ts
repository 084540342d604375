// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from 'vitest'
import { readDebugDraft, writeDebugDraft } from '../documents/requests/debug-drafts'
import { useDocumentStore } from '../documents/use-document-store'
import { saveOperation } from './save-operation'

const text = 'paths:\n  /pets: # ours\n    get: {summary: List}\n'
const save = vi.fn(async () => true)
const current = () => useDocumentStore.getState().documents[0]!.value
const place = { path: '/pets', method: 'GET' }

beforeEach(() => {
  const shop = {
    id: 'shop',
    value: text,
    name: '',
    path: '/shop.yaml',
    hash: null,
    dirty: false,
    closed: false,
  }
  useDocumentStore.setState({ documents: [shop], activeId: 'shop', save })
})

test('a request is written into the document without what only the debugger needs', async () => {
  const operation = { summary: 'All', 'x-korrindal-request': { url: 'https://a.example' } }
  expect(await saveOperation('shop', place, operation)).toBe(true)
  expect(current()).toBe(text.replace('List', 'All'))
  expect(save).toHaveBeenCalledWith('shop')
})

test('a document that has no file yet is not asked for one', async () => {
  useDocumentStore.getState().documents[0]!.path = null
  save.mockClear()
  expect(await saveOperation('shop', place, { summary: 'All' })).toBe(true)
  expect(current()).toContain('All')
  expect(save).not.toHaveBeenCalled()
})

test('a changed operation of a 2.0 document keeps the order of its members', async () => {
  const written =
    "swagger: '2.0'\npaths:\n  /pets:\n    get: {parameters: [], responses: {}, security: [], summary: List}\n"
  useDocumentStore.getState().documents[0]!.value = written
  const operation = { parameters: [], responses: {}, security: [], summary: 'All' }
  await saveOperation('shop', place, operation)
  expect(current()).toBe(written.replace('List', 'All'))
})

test('an operation moves with its draft, and a failure changes nothing', async () => {
  writeDebugDraft('shop', '/pets', 'get', { summary: 'Draft' })
  await saveOperation('shop', place, { summary: 'List' }, { path: '/animals', method: 'get' })
  expect(current()).toContain('/animals:')
  expect(readDebugDraft('shop', '/animals', 'get')?.summary).toBe('Draft')

  const moved = current()
  await expect(saveOperation('shop', place, {})).rejects.toThrow('Endpoint no longer exists.')
  expect(current()).toBe(moved)
})
