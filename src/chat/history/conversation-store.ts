import { create } from 'zustand'
import { persist } from 'zustand/middleware'
import { newId } from '../../base/id'
import { documentStorage } from '../../documents/document-storage'
import { deleteChatSession } from './chat-sessions'

export interface Conversations {
  /** In the order of their making; never empty. */
  ids: string[]
  active: string
}

export interface ConversationStore {
  documents: Record<string, Conversations>
  /** Starts a conversation, makes it the active one and answers its id. */
  create: (documentId: string) => string
  select: (documentId: string, id: string) => void
  /** Deletes a conversation for good. */
  remove: (documentId: string, id: string) => void
}

const newConversation = (documentId: string) => `${documentId}:chat:${newId()}`

const unknown = new Map<string, Conversations>()

/** A document's first conversation bears the document's own id. */
export function conversationsOf({ documents }: ConversationStore, documentId: string): Conversations {
  const known = documents[documentId] ?? unknown.get(documentId)
  if (known) return known
  const first = { ids: [documentId], active: documentId }
  unknown.set(documentId, first)
  return first
}

export const useConversationStore = create<ConversationStore>()(
  persist(
    (set, get) => {
      const change = (documentId: string, conversations: Conversations) =>
        set(({ documents }) => ({ documents: { ...documents, [documentId]: conversations } }))
      return {
        documents: {},
        create(documentId) {
          const id = newConversation(documentId)
          change(documentId, { ids: [...conversationsOf(get(), documentId).ids, id], active: id })
          return id
        },
        select(documentId, id) {
          const { ids, active } = conversationsOf(get(), documentId)
          if (active !== id) change(documentId, { ids, active: id })
        },
        remove(documentId, id) {
          deleteChatSession(id)
          const { ids, active } = conversationsOf(get(), documentId)
          const left = ids.filter((each) => each !== id)
          if (left.length === 0) left.push(newConversation(documentId))
          change(documentId, { ids: left, active: active === id ? left[0]! : active })
        },
      }
    },
    {
      name: 'korrindal.conversations.v1',
      storage: documentStorage<Pick<ConversationStore, 'documents'>>(),
      partialize: ({ documents }) => ({ documents }),
    },
  ),
)
