import { create } from 'zustand'
import { persist } from 'zustand/middleware'
import { newId } from '../../base/id'
import { documentStorage } from '../../documents/document-storage'
import { deleteChatSession } from './chat-sessions'
import { onTitlesRead } from './conversation-titles'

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

const mark = ':chat:'
const newConversation = (documentId: string) => `${documentId}${mark}${newId()}`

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

// The browser brings this list to the disk seconds after a change, the history what was said at once: after a crash it
// knows of conversations that the list has lost.
onTitlesRead((titles) => {
  const { documents } = useConversationStore.getState()
  const listed = new Set(Object.values(documents).flatMap(({ ids }) => ids))
  const lost = Object.keys(titles).filter((id) => titles[id] && id.includes(mark) && !listed.has(id))
  const found = { ...documents }
  for (const id of lost) {
    const documentId = id.slice(0, id.indexOf(mark))
    const { ids, active } = found[documentId] ?? { ids: [documentId], active: documentId }
    found[documentId] = { ids: [...ids, id], active }
  }
  if (lost.length > 0) useConversationStore.setState({ documents: found })
})
