/*
 * Starts a mock through the desktop bridge and returns it. Pending edits are flushed before the
 * text is read, then the host starts the mock and is asked for its full list to follow. Finally
 * the mock becomes the document's environment, unless one is already chosen or the document names
 * a server itself.
 */
import { flushEdits } from '../../base/held-edits'
import { granted } from '../../bridge/answers'
import type { MockOptions, RunningMock } from '../../bridge/services/mock'
import { readDocument, textOfDocument, textWithFiles } from '../../documents/read-document'
import { useDocumentStore } from '../../documents/use-document-store'
import { useVariablesStore } from '../../documents/variables/variables-store'
import { i18n } from '../../locales/i18n'
import { serversOf } from '../../openapi/reading/servers'
import { environmentsFor } from '../../request/model/server-rows'
import { chooseMockEnvironment, followMock } from './mock-environment'

/** Starts a mock server for a document as it stands, also with what is just being typed. */
export async function startMockServer(documentId: string, options: MockOptions): Promise<RunningMock> {
  // Must run before the text is read, or the last keystrokes would be missing from the mock.
  flushEdits()
  const { name } = useDocumentStore.getState().documents.find(({ id }) => id === documentId) ?? {}
  const text = await textOfDocument(documentId)
  const answer = await window.mockApi!.start(await textWithFiles(documentId, text), {
    documentId,
    documentName: name,
    ...options,
  })
  const { mock } = granted(answer, i18n.t('mockServer.errStart'))
  const { mocks = [] } = await window.mockApi!.list()
  followMock(mock, mocks)
  // Nothing else could answer the requests of a document that names no server.
  const isChosen = environmentsFor(documentId, useVariablesStore.getState()).activeServerId !== ''
  if (isChosen) return mock
  const document = await readDocument(documentId)
  // `every` is also true for an empty list.
  if (serversOf(document).every(({ isGuessed }) => isGuessed)) chooseMockEnvironment(mock)
  return mock
}
