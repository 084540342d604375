// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'
import { holdEdit } from '../../base/held-edits'
import { getCachedChatSession, storeChatSession } from '../../chat/history/chat-sessions'
import { documentRecords } from '../../documents/records/document-records'
import { useDocumentStore } from '../../documents/use-document-store'
import { useVariablesStore } from '../../documents/variables/variables-store'
import type { WorkspaceDocument } from '../../documents/workspace-document'
import { homeOfDocument, type Variable } from '../../request/model/variables'
import { appToaster } from '../../ui-kit/app-toaster'
import { removeDocument } from './remove-document'

// The toaster is replaced by a spy, so the test plays its part: it takes the callbacks from the
// recorded call and ends the notice itself.
test.each([
  ['goes with the notice', false],
  ['stays when it was opened again meanwhile, even if that was removed, too', true],
])('what belongs to a removed document %s', async (_, isOpenedAgain) => {
  const create = vi.spyOn(appToaster, 'create').mockReturnValue('')
  const forget = vi.spyOn(documentRecords, 'forget').mockResolvedValue()
  // An id for each case keeps the chat session and the recorded calls of one case out of the
  // other.
  const id = `pets ${isOpenedAgain}`
  const pets = { id, name: 'Pets', path: '/pets.yaml', hash: '0', value: 'a: 1', dirty: false, closed: false }
  useDocumentStore.setState({ documents: [pets], activeId: id })
  storeChatSession(id, {
    messages: [{ id: '1', role: 'user', content: 'Add a pet', timestamp: 1 }],
    memory: { summary: '', turns: [] },
  })
  const token = { id: 'token', name: 'token', value: 'x', scope: 'environment', enabled: true } as const
  // Belongs to another document and has to survive every step.
  const other: Variable = { ...token, id: 'other', serverId: homeOfDocument('cats') }
  const variables: Variable[] = [other, { ...token, serverId: homeOfDocument(id) }]
  useVariablesStore.setState({ variables })

  const { remove } = useDocumentStore.getState()
  // A store that declines the removal: nothing may be taken from the variables. The real function
  // is put back before the next attempt.
  useDocumentStore.setState({ remove: async () => false })
  await removeDocument(id)
  expect(useVariablesStore.getState().variables).toEqual(variables)
  useDocumentStore.setState({ remove })

  await removeDocument(id)
  expect(useDocumentStore.getState().documents).toEqual([])
  expect(useVariablesStore.getState().variables).toEqual([other])
  if (isOpenedAgain) useDocumentStore.setState({ documents: [pets] })
  // Store subscribers run within setState, so the variables are back without waiting. They are
  // appended, which matches the first order because the document's own variable stood last.
  expect(useVariablesStore.getState().variables).toEqual(isOpenedAgain ? variables : [other])
  // The declined attempt made no notice, so this is the one of the first real removal.
  const { onStatusChange: endNotice } = create.mock.lastCall![0]
  // The notice of a second removal still offers to take it back.
  if (isOpenedAgain) await removeDocument(id)
  // Ends the first notice although the document is gone again by now; having been opened in
  // between, it keeps its session and records.
  endNotice!({ status: 'unmounted' })
  expect(getCachedChatSession(id) !== null).toBe(isOpenedAgain)
  expect(forget.mock.calls.flat().includes(id)).toBe(!isOpenedAgain)
})

test('who takes a removal back finds the document once, in its place, also after opening its file again', async () => {
  const create = vi.spyOn(appToaster, 'create').mockReturnValue('')
  const [cats, pets, dogs] = ['cats', 'pets', 'dogs'].map((id) => ({
    ...{ id, name: id, path: `/${id}.yaml`, hash: '0', value: 'a: 1', dirty: false, closed: false },
  })) as [WorkspaceDocument, WorkspaceDocument, WorkspaceDocument]
  const ids = () => useDocumentStore.getState().documents.map(({ id }) => id)
  useDocumentStore.setState({ documents: [cats, pets, dogs], activeId: 'pets' })
  // These letters are still in the editor.
  const release = holdEdit(() => {
    release()
    useDocumentStore.getState().update('pets', 'a: 12')
  })
  // The first round opens nothing meanwhile; the second adds the document at the end, as if its
  // file had been opened again. The second starts from the order that the first has restored.
  for (const opened of [[], [{ ...pets, value: 'a: 12' }]]) {
    await removeDocument('pets')
    expect(ids()).toEqual(['cats', 'dogs'])
    useDocumentStore.setState(({ documents }) => ({ documents: [...documents, ...opened] }))
    create.mock.lastCall![0].action!.onClick()
    // The click does not hand out a promise, and selecting is the last step of taking back, so the
    // test waits for that.
    await vi.waitFor(() => expect(useDocumentStore.getState().activeId).toBe('pets'))
    // In the first round the document returns to index 1. In the second it is already listed and
    // stays last, without a second copy.
    expect(ids()).toEqual(opened.length > 0 ? ['cats', 'dogs', 'pets'] : ['cats', 'pets', 'dogs'])
    // The held letters were written before the removal took its copy, so they come back too.
    expect(useDocumentStore.getState().documents.find(({ id }) => id === 'pets')?.value).toBe('a: 12')
  }
})
