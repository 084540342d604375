import { createStore, type StoreApi } from 'zustand'
import { openPageDatabase } from '../../documents/page-database'
import { onFarewell } from '../../platform/last-writes'
import type { ChatMessage } from '../model/chat-session'
import type { Attachment } from './attachment'

/** What somebody is writing. It waits while other conversations are shown; its text waits over a restart, too. */
export interface DraftState {
  text: string
  attachments: readonly Attachment[]
  /** The message that it is to replace. */
  editing: ChatMessage | null
}

export type Draft = StoreApi<DraftState>

const pause = 200

const database = openPageDatabase('korrindal.chat-drafts.v1')
/** By conversation: what is not written yet. */
const waiting = new Map<string, string | undefined>()
let timer: ReturnType<typeof setTimeout> | undefined

async function write() {
  clearTimeout(timer)
  timer = undefined
  const changes = new Map(waiting)
  waiting.clear()
  if (changes.size > 0)
    await database.write(changes).catch((error) => console.warn('[chat] a draft was not kept:', error))
}
onFarewell(write)

export function openDraft(conversationId: string): Draft {
  const store = createStore<DraftState>(() => ({ text: '', attachments: [], editing: null }))
  const restore = async () => {
    const [text] = await database.read([conversationId])
    if (typeof text === 'string' && !store.getState().text) store.setState({ text })
  }
  // A page without a database begins with none.
  restore().catch(() => {})
  store.subscribe(({ text }, before) => {
    if (text === before.text) return
    waiting.set(conversationId, text || undefined)
    timer ??= setTimeout(write, pause)
  })
  return store
}

/** Empties a draft that was sent, or that nobody wants any more. */
export function clearDraft(draft: Draft): void {
  for (const { previewUrl } of draft.getState().attachments) if (previewUrl) URL.revokeObjectURL(previewUrl)
  draft.setState({ text: '', attachments: [], editing: null })
}

/** Takes up a message of the user's again. */
export const editMessage = (draft: Draft, message: ChatMessage): void =>
  draft.setState({ text: message.content, editing: message })
