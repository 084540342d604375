import { activeTab } from '../../debugger/tabs/open-tabs'
import { tabsOf } from '../../debugger/tabs/workspace-tabs'
import { useDocumentStore } from '../../documents/use-document-store'
import { buildApiInventory } from '../../openapi/inventory/build-inventory'
import { digestFor } from '../../openapi/inventory/question-digest'
import { formatOperationRef } from '../../openapi/operation-ref'
import { buildDatabaseContext } from '../context/database-context'
import { buildRuntimeContext } from '../context/runtime-context'
import type { ChatRequest } from './chat-request'

/** The operation whose tab is in front, as "METHOD /path". */
export function selectedOperation(documentId: string): string | undefined {
  const { method, path } = activeTab(tabsOf(documentId).getState())?.node?.metadata ?? {}
  return method && path ? formatOperationRef(method, path) : undefined
}

/** What a request tells of the document and its surroundings. What can't be found out stays away. */
export async function surroundings(
  documentId: string,
  document: unknown,
  question: string,
): Promise<Pick<ChatRequest, 'documentName' | 'specDigest' | 'databaseContext' | 'runtimeContext'>> {
  const record = useDocumentStore.getState().documents.find(({ id }) => id === documentId)
  const name = record?.name
  const inventory = buildApiInventory(document)
  return {
    ...(name && { documentName: name }),
    ...(inventory && { specDigest: digestFor(inventory, question) }),
    ...(await liveContexts(documentId, document)),
  }
}

/** What surrounds a document while the application runs: addresses, and the database behind it. */
export async function liveContexts(
  documentId: string,
  document: unknown,
): Promise<Pick<ChatRequest, 'databaseContext' | 'runtimeContext'>> {
  const record = useDocumentStore.getState().documents.find(({ id }) => id === documentId)
  const nothing = () => undefined
  const [databaseContext, runtimeContext] = await Promise.all([
    buildDatabaseContext(documentId, document).catch(nothing),
    buildRuntimeContext(document, record).catch(nothing),
  ])
  return { ...(databaseContext && { databaseContext }), ...(runtimeContext && { runtimeContext }) }
}
