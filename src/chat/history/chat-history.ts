import { granted, type TextMap } from '../../bridge/answers'
import { conversationTitle } from '../../bridge/conversation-title'
import { keptRecords } from '../../documents/records/kept-records'
import { partsOfKey, recordKey } from '../../documents/records/record-store'
import type { ChatSession } from '../model/chat-session'

/** Where conversations are kept. Everything in it rejects rather than answer less than there is. */
export interface ChatHistory {
  titles(): Promise<TextMap>
  /** Nothing for a conversation that was never stored. */
  read(id: string): Promise<unknown>
  write(upserts: Record<string, ChatSession>, removed: string[]): Promise<void>
}

const unread = 'Chat history could not be read.'

type ChatSessionsApi = NonNullable<typeof window.chatSessionsApi>

const hostHistory = (api: ChatSessionsApi): ChatHistory => ({
  titles: async () => granted(await api.titles(), 'Chat titles could not be read.').titles,
  read: async (id) => granted(await api.readSession(id), unread).session,
  async write(upserts, removed) {
    granted(await api.patch({ upserts, removed }), 'Chat history could not be saved.')
  },
})

/** All conversations of a document begin with its id. */
const keyOf = (id: string) => recordKey(id.split(':')[0]!, 'conversation', id)

/** A browser tab without a host keeps them like everything else. */
const browserHistory: ChatHistory = {
  async titles() {
    const sessions = await keptRecords.read(['conversation'])
    return Object.fromEntries(
      [...sessions].map(([key, session]) => [partsOfKey(key).which, conversationTitle(session)]),
    )
  },
  read: async (id) => (await keptRecords.read(['conversation'], id.split(':')[0])).get(keyOf(id)),
  async write(upserts, removed) {
    await keptRecords.write(
      new Map<string, unknown>([
        ...Object.entries(upserts).map(([id, session]) => [keyOf(id), session] as const),
        ...removed.map((id) => [keyOf(id), undefined] as const),
      ]),
    )
  },
}

export function openChatHistory(): ChatHistory {
  const api = globalThis.window?.chatSessionsApi
  return api ? hostHistory(api) : browserHistory
}
