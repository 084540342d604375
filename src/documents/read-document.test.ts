// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'
import { secretsOfPage } from '../platform/secrets-of-page'
import { readDocument, textOfDocument } from './read-document'
import { useDocumentStore } from './use-document-store'
import type { WorkspaceDocument } from './workspace-document'

const document = (id: string, value: string, more: Partial<WorkspaceDocument> = {}): WorkspaceDocument => ({
  id,
  value,
  name: id,
  path: null,
  hash: null,
  dirty: false,
  closed: false,
  ...more,
})

test('whoever asks for a document gets it as it stands, also one that nobody has looked at yet', async () => {
  // Answers with a text that the store does not hold, so the result shows where it came from.
  const loadDocument = vi.fn(async (id: string) => ({ success: true, document: document(id, 'paths: {}') }))
  vi.stubGlobal('workspaceApi', { listDocuments: vi.fn(), loadDocument })
  // `loaded: false` says that the empty value is not the document's text, which has to be fetched
  // from the host.
  const unseen = document('unseen', '', { loaded: false, path: '/unseen.yaml' })
  const documents = [document('shown', 'info: {title: Shop}'), unseen, document('list', '[1]')]
  useDocumentStore.setState({ documents, activeId: 'shown' })
  expect(await Promise.all(['shown', 'unseen'].map(textOfDocument))).toEqual([
    'info: {title: Shop}',
    'paths: {}',
  ])
  // The shown document is read from the store; only the unseen one costs a call to the host.
  expect(loadDocument.mock.calls).toEqual([['unseen']])
  expect(await readDocument('shown')).toMatchObject({ info: { title: 'Shop' } })
  // `[1]` parses without error but is a list, not a record, and is refused for that reason.
  await expect(readDocument('list')).rejects.toThrow('not a valid OpenAPI specification')
  await expect(readDocument('gone')).rejects.toThrow('not open any more')
  vi.unstubAllGlobals()
})

test('a secret that stands in the document in front is known wherever else it stands', async () => {
  const key = 'q7Rt9vBx2LmZ4k'
  const text = `{"openapi": "3.1.0", "paths": {"/a": {"get": {"parameters": [
    {"name": "X-Api-Key", "in": "header", "example": "${key}"}]}}}}`
  // Importing `read-document` registers the source of the page's secrets, which reads the active
  // document; without `activeId` there would be no text to search.
  useDocumentStore.setState({ documents: [document('keys', text)], activeId: 'keys' })
  expect([...(await secretsOfPage())]).toEqual([key])
})
