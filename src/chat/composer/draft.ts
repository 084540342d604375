import { createStore, type StoreApi } from 'zustand'
import { newId } from '../../base/id'
import { documentRecords } from '../../documents/records/document-records'
import { recordKey } from '../../documents/records/record-store'
import type { ChatMessage } from '../model/chat-session'
import { partsOf, type SentFile } from '../model/sent-files'
import type { Attachment } from './attachment'

/** What somebody is writing. It waits while other conversations are shown; its text waits over a restart, too. */
export interface DraftState {
  text: string
  attachments: readonly Attachment[]
  /** The message that it is to replace. */
  editing: ChatMessage | null
}

export type Draft = StoreApi<DraftState>

export function openDraft(documentId: string, conversationId: string): Draft {
  const key = recordKey(documentId, 'composed', conversationId)
  const text = documentRecords.get(key) as string | undefined
  const store = createStore<DraftState>(() => ({ text: text ?? '', attachments: [], editing: null }))
  store.subscribe((state, before) => {
    if (state.text !== before.text) documentRecords.keep(key, state.text || undefined)
  })
  return store
}

/** Empties a draft that was sent, or that nobody wants any more. */
export function clearDraft(draft: Draft): void {
  for (const { previewUrl } of draft.getState().attachments) if (previewUrl) URL.revokeObjectURL(previewUrl)
  draft.setState({ text: '', attachments: [], editing: null })
}

/** Takes up a message of the user's again. */
export function editMessage(draft: Draft, message: ChatMessage): void {
  const { typed, files } = partsOf(message)
  clearDraft(draft)
  draft.setState({ text: typed, attachments: attached(files), editing: message })
}

export const attached = (files: readonly SentFile[]): Attachment[] =>
  files.map((file) => ({ ...file, id: newId('att-'), isReading: false }))
