/*
 * Keeps for each document the list of its conversations and which of them is shown. Each change of
 * a document's entry goes on to `documentRecords` through one subscription, and records that come
 * from there replace the entry. Conversations that the history has a title for but the list lacks
 * are joined once the document is filled, or when the titles arrive later. What was said in them
 * lives in `chat-sessions`.
 */
import { create } from 'zustand'
import { changedMembers } from '../../base/changed-members'
import { newId } from '../../base/id'
import { documentRecords } from '../../documents/records/document-records'
import { recordKey } from '../../documents/records/record-store'
import { deleteChatSession } from './chat-sessions'
import { knownTitles, onTitlesRead } from './conversation-titles'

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

/**
 * Kept so that a document without an entry gets the same object at each call; a selector on the
 * store would take a new one for a change.
 */
const unknown = new Map<string, Conversations>()

/** A document's first conversation bears the document's own id. */
export function conversationsOf({ documents }: ConversationStore, documentId: string): Conversations {
  const known = documents[documentId] ?? unknown.get(documentId)
  if (known) return known
  const first = { ids: [documentId], active: documentId }
  unknown.set(documentId, first)
  return first
}

export const useConversationStore = create<ConversationStore>()((set, get) => {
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
      // A new one is made before `left[0]` is read, so the list and `active` stay filled after the
      // last one goes.
      if (left.length === 0) left.push(newConversation(documentId))
      change(documentId, { ids: left, active: active === id ? left[0]! : active })
    },
  }
})

useConversationStore.subscribe(({ documents }, before) => {
  for (const [documentId, conversations] of changedMembers(before.documents, documents))
    documentRecords.keep(recordKey(documentId, 'conversations'), conversations)
})

/** The history may know of conversations that the list of their document has lost in a crash. */
function joinLost(documentId: string) {
  const known = conversationsOf(useConversationStore.getState(), documentId)
  // A deleted conversation has an empty title and stays away. The mark keeps `shop` from taking
  // `shopping:chat:1`.
  const lost = Object.entries(knownTitles())
    .filter(([id, title]) => title && id.startsWith(documentId + mark) && !known.ids.includes(id))
    .map(([id]) => id)
  if (lost.length === 0) return
  const joined = { ...known, ids: [...known.ids, ...lost] }
  useConversationStore.setState(({ documents }) => ({ documents: { ...documents, [documentId]: joined } }))
}

const read = new Set<string>()
documentRecords.follow('conversations', (documentId, records) => {
  const [stored] = records.values() as Iterable<Conversations>
  // The entry is taken out first, so a document whose record is gone falls back to its default
  // list.
  const { [documentId]: _, ...others } = useConversationStore.getState().documents
  useConversationStore.setState({ documents: stored ? { ...others, [documentId]: stored } : others })
  // An unfilled document may show just its default list; joining to that would hand an incomplete
  // one to `documentRecords`.
  if (!documentRecords.isFilled(documentId)) return void read.delete(documentId)
  read.add(documentId)
  joinLost(documentId)
})
onTitlesRead(() => read.forEach(joinLost))
