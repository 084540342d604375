// @vitest-environment jsdom
import { IDBFactory } from 'fake-indexeddb'
import { expect, test, vi } from 'vitest'
import { newPage } from '../documents/test/new-page'
import { debugDraftOf, packDraft } from './model/debug-draft'
import { createScratchRequest } from './model/scratch-request'

/** A new page of this version, and what it has of a document. */
async function open() {
  // The store and the drafts are imported after newPage, not at the top, so that they are loaded
  // for the page just opened. The document is filled before anything is read from it.
  const records = await newPage()
  const { useScratchRequestStore } = await import('./scratch-request-store')
  const drafts = await import('../documents/requests/debug-drafts')
  await records.fill('d')
  return {
    save: (body: string) => drafts.writeDebugDraft('d', '/orders', 'post', withBody(body)),
    saved: () => drafts.readDebugDraft('d', '/orders', 'post')?.request?.body,
    quick: () =>
      (useScratchRequestStore.getState().byDocument.d ?? []).map(({ title, method, request }) =>
        [title, method, request.body].join(' '),
      ),
  }
}
/**
 * The summary gives a copy its title, hence "Order copy" in the expectations.
 */
const withBody = (body: string) => ({
  summary: 'Order',
  'x-korrindal-request': { body, method: 'POST', scripts: { before: body, after: '' } },
})

/** An earlier version kept a request here, and knows nothing of records. */
function saveBefore(body: string) {
  const draft = packDraft(debugDraftOf(withBody(body)))
  // The method is in capitals here, while open asks for "post"; the first expectation shows that
  // both mean the same request.
  localStorage.setItem('korrindal.debug.v1:["d","/orders","POST"]', JSON.stringify(draft))
}

test('what is saved with an earlier version, between two days with this one, stands beside what is there', async () => {
  // One database for the whole test, so each open() finds what the one before has left.
  vi.stubGlobal('indexedDB', new IDBFactory())
  saveBefore('first')
  // Nothing holds the place yet, so "first" takes it and no copy is made.
  const first = await open()
  expect([first.saved(), first.quick()]).toEqual(['first', []])

  saveBefore('second')
  const untouched = await open()
  expect([untouched.saved(), untouched.quick()]).toEqual(['first', ['Order copy POST second']])
  untouched.save('mine')

  saveBefore('third')
  // The second round shows that a late request taken in once does not come again.
  for (let start = 0; start < 2; start++) {
    const last = await open()
    expect([last.saved(), last.quick()]).toEqual([
      'mine',
      ['Order copy POST second', 'Order copy POST third'],
    ])
  }
})

test('a quick request that another page has changed meanwhile is there twice', async () => {
  vi.stubGlobal('indexedDB', new IDBFactory())
  // Both calls of keep write this one id, so "b" is another state of the same request and not a
  // second request.
  const request = { ...createScratchRequest('d', 'http'), saved: true, title: 'Mine' }
  const keep = (title: string, body: string) => {
    const changed = { ...request, title, request: { ...request.request, body } }
    const state = { byDocument: { d: [changed] }, drafts: {} }
    localStorage.setItem('korrindal.scratch.v1', JSON.stringify({ state, version: 3 }))
  }
  keep('Mine', 'a')
  expect((await open()).quick()).toEqual(['Mine GET a'])
  keep('Yours', 'b')
  expect((await open()).quick()).toEqual(['Mine GET a', 'Yours copy GET b'])
})
