import { create } from 'zustand'
import { knownSecrets } from '../base/known-secrets'
import { clearDraft } from '../chat/composer/draft'
import { type Conversation, createConversation } from '../chat/conversation/conversation'
import { type ConversationState, isRunning } from '../chat/conversation/conversation-state'
import { useConversationStore } from '../chat/history/conversation-store'
import type { ChatMessage } from '../chat/model/chat-session'
import { partsOf } from '../chat/model/sent-files'
import { isInAnswer } from '../debugger/session/session-registry'
import { onDocumentGone } from '../documents/on-document-gone'
import { useDocumentStore } from '../documents/use-document-store'
import { keysIn } from '../openapi/secrets/made-up'
import { isSecretFile } from '../openapi/secrets/secret-file'
import { isInDocument, keepsSecrets, secretsOfPage } from '../platform/secrets-of-page'
import { type Assistant, createAssistant } from './assistant'
import { giveDocument } from './give-document'
import { createStage, type Stage } from './stage'
import { createToolHarness } from './tools/tool-harness'

/** A conversation with all that goes on in it, whether or not anybody looks. */
export interface LiveConversation extends Conversation, Omit<Assistant, 'begin'> {
  stage: Stage
}

function createLiveConversation(documentId: string, id: string): LiveConversation {
  const stage = createStage()
  const conversation = createConversation({
    id,
    documentId,
    onRestored: (stored) => assistant.begin(stored !== null),
  })
  const assistant = createAssistant(conversation, stage, createToolHarness(documentId))
  conversation.store.subscribe((state, before) => {
    if (state.running !== before.running) useWorking.setState({ [id]: isRunning(state) })
    const last = state.messages.at(-1)
    if (last?.role === 'user' && last.id !== before.messages.at(-1)?.id) void noteSecrets(conversation, last)
  })
  const { begin: _, ...asked } = assistant
  const whole: LiveConversation = { ...conversation, ...asked, stage }
  const isProposed = (state: ConversationState) => state.pendingPatches.size > 0 && !isRunning(state)
  conversation.store.subscribe((state, before) => {
    if (isProposed(state) && !isProposed(before) && !hasDocument(documentId)) {
      void giveDocument(whole, openConversation)
    }
  })
  return whole
}

const hasDocument = (documentId: string) =>
  useDocumentStore.getState().documents.some(({ id }) => id === documentId)

/** By conversation, also of those that nobody looks at. */
const useWorking = create<Record<string, boolean>>()(() => ({}))

export const useIsWorking = (conversationId: string) =>
  useWorking((working) => working[conversationId] ?? false)

/** The one shown last comes last. */
const live = new Map<string, LiveConversation>()
const mostIdle = 8

/** The conversation of this id, as it was left or as it was stored. */
export function openConversation(documentId: string, id: string): LiveConversation {
  const conversation = live.get(id) ?? createLiveConversation(documentId, id)
  live.delete(id)
  const idle = [...live.values()].filter(isIdle)
  for (const { id } of idle.slice(0, -mostIdle)) endConversation(id)
  live.set(id, conversation)
  return conversation
}

/** Nothing would be lost that its stored form does not bring back. */
const isIdle = ({ store, draft }: LiveConversation): boolean => {
  const state = store.getState()
  return (
    state.history === 'read' &&
    !isRunning(state) &&
    !state.queued &&
    draft.getState().attachments.length === 0
  )
}

function endConversation(id: string) {
  live.get(id)?.end()
  live.delete(id)
}

/** Nobody will go on with it. */
function forgetConversation({ id, draft }: LiveConversation) {
  clearDraft(draft)
  endConversation(id)
}

/** The keys that somebody types, or sends in a file that is there to hold some. */
function keysSaidIn(message: ChatMessage): string[] {
  if (message.role !== 'user') return []
  const { typed, files } = partsOf(message)
  return [typed, ...files.filter(({ name }) => isSecretFile(name)).map(({ text }) => text)].flatMap(keysIn)
}

async function noteSecrets({ store }: Conversation, { id, content }: ChatMessage) {
  const found = knownSecrets(await secretsOfPage()).foundIn(content)
  if (found.length === 0) return
  const secrets = [...new Set(found.map(({ value }) => value))]
  store.setState(({ messages }) => ({
    messages: messages.map((message) => (message.id === id ? { ...message, secrets } : message)),
  }))
}

/** What a document or an answer tells of is no secret because somebody asks about it. */
keepsSecrets(() => {
  const messages = [...live.values()].flatMap(({ store }) => store.getState().messages)
  const keys = messages.flatMap(keysSaidIn).filter((key) => !isInDocument(key) && !isInAnswer(key))
  return [...keys, ...messages.flatMap(({ secrets = [] }) => secrets)]
})

useConversationStore.subscribe(({ documents }) => {
  for (const conversation of [...live.values()]) {
    const { id, documentId } = conversation
    if (documents[documentId]?.ids.includes(id) === false) forgetConversation(conversation)
  }
})
onDocumentGone((documentId) => {
  for (const conversation of [...live.values()]) {
    if (conversation.documentId === documentId) forgetConversation(conversation)
  }
})
