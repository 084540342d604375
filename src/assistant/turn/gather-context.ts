import type { AiChatClient } from '../../ai/model/chat-client'
import { replyLanguage } from '../../chat/composer/assistant-preferences'
import type { Conversation } from '../../chat/conversation/conversation'
import type { ConversationMemory } from '../../chat/model/chat-session'
import { compactMemory } from '../../chat/model/conversation-memory'
import { summarizeConversation } from '../../chat/model/summarize-conversation'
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
    buildDatabaseContext(document).catch(nothing),
    buildRuntimeContext(document, record).catch(nothing),
  ])
  return { ...(databaseContext && { databaseContext }), ...(runtimeContext && { runtimeContext }) }
}

/** The memory with its old turns folded into the summary; what was said meanwhile stays. */
export async function compactedMemory(
  { store }: Conversation,
  client: AiChatClient,
  signal: AbortSignal,
): Promise<ConversationMemory> {
  const before = store.getState().memory
  const { memory, compacted } = await compactMemory(before, (ask) =>
    summarizeConversation(client, { ...ask, language: replyLanguage(), signal }),
  )
  if (!compacted) return before
  const since = store.getState().memory.turns.slice(before.turns.length)
  const folded = { ...memory, turns: [...memory.turns, ...since] }
  store.setState({ memory: folded })
  return folded
}
