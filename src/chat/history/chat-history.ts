import { isRecord } from '../../base/record'
import { granted, type TextMap } from '../../bridge/answers'
import { conversationTitle } from '../../bridge/conversation-title'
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

const key = 'korrindal.chat.sessions.v1'

function readAll(): Record<string, unknown> {
  const stored = JSON.parse(localStorage.getItem(key) ?? '{}')
  if (!isRecord(stored)) throw new Error(unread)
  return stored
}

/** A browser tab has local storage. */
const browserHistory: ChatHistory = {
  titles: async () =>
    Object.fromEntries(Object.entries(readAll()).map(([id, session]) => [id, conversationTitle(session)])),
  read: async (id) => readAll()[id],
  // Nothing to wait for: also a page that is going can write.
  async write(upserts, removed) {
    const sessions = { ...readAll(), ...upserts }
    for (const id of removed) delete sessions[id]
    localStorage.setItem(key, JSON.stringify(sessions))
  },
}

export function openChatHistory(): ChatHistory {
  const api = globalThis.window?.chatSessionsApi
  return api ? hostHistory(api) : browserHistory
}
