// @vitest-environment jsdom
import { IDBFactory } from 'fake-indexeddb'
import { expect, test, vi } from 'vitest'
import { changeText, goBack } from '../documents/active-document/edit-document'
import { documentRecords } from '../documents/records/document-records'
import { useDocumentStore } from '../documents/use-document-store'
import { findScratchRequest, useScratchRequestStore } from '../request/scratch-request-store'
import { deleteQuickRequest } from './delete-quick-request'
import { tabActions, tabsOf } from './tabs/workspace-tabs'

// The test environment has no IndexedDB of its own, so the records are written to one in memory.
vi.stubGlobal('indexedDB', new IDBFactory())
const document = { id: 'd', name: 'd', path: null, hash: null, closed: false, dirty: true }
/**
 * The function itself, not its result: each call reads the store as it is then.
 */
const requests = useScratchRequestStore.getState
const isThere = (id: string) => findScratchRequest(requests(), id) !== undefined

test('a quick request that was deleted comes back in its turn, among the edits of its document', async () => {
  useDocumentStore.setState({ documents: [{ ...document, value: 'a' }], activeId: 'd' })
  const { id } = requests().add('d', 'http')
  requests().updateRequest(id, { body: 'typed', url: '/pets' })
  // Kept to show later that the whole request comes back, not just its id.
  const before = findScratchRequest(requests(), id)
  tabActions('d').openScratch(id)
  deleteQuickRequest('d', id)
  expect([isThere(id), tabsOf('d').getState().tabs.length]).toEqual([false, 1])
  // An edit after the deletion, so that undo has to pass both in the right order.
  changeText('d', () => 'ab')

  const seen = () => [useDocumentStore.getState().documents[0]!.value, isThere(id)]
  const [back, forth] = ['undo', 'redo'] as const
  // The first undo takes back the text, the second the deletion, and the third finds nothing left.
  // Redo then deletes again before it brings back `ab`.
  const states = [back, back, back, forth, forth].map((direction) => {
    goBack('d', direction)
    return seen()
  })
  expect(states).toEqual([
    ['a', false],
    ['a', true],
    ['a', true],
    ['a', false],
    ['ab', false],
  ])
  // Two steps, one for each letter: the text and then the deletion.
  for (const _ of 'ab') goBack('d', 'undo')
  expect(findScratchRequest(requests(), id)).toEqual(before)
  // Waits for pending writes, so that none is left over when the test ends.
  await documentRecords.written()
})

test('a quick request that was never saved has a tab, whatever became of the list of tabs, and goes with it', async () => {
  const { id } = requests().addDraft('other', 'http')
  const { id: savedId } = requests().add('other', 'http')
  // The draft has a tab without being opened, beside one that belongs to no quick request. The
  // saved one gets its tab only when it is opened.
  expect(
    tabsOf('other')
      .getState()
      .tabs.map(({ scratchId }) => scratchId),
  ).toEqual([undefined, id])
  tabActions('other').openScratch(savedId)
  // Closing the tab discards the draft, while the saved request outlives it.
  for (const each of [id, savedId]) tabActions('other').closeScratch(each)
  expect([isThere(id), isThere(savedId)]).toEqual([false, true])
  await documentRecords.written()
})
