import { useEffect } from 'react'
import { create } from 'zustand'
import { errorText } from '../../base/error-text'
import type { TextMap } from '../../bridge/answers'
import { reportPersistenceError } from '../../platform/persistence-error'
import { openChatHistory } from './chat-history'

/** By conversation: what its first question was. Empty for one without a question, and for one that is gone. */
const useTitles = create<TextMap>()(() => ({}))

export function learnTitles(titles: TextMap): void {
  const known = useTitles.getState()
  if (Object.entries(titles).some(([id, title]) => known[id] !== title)) useTitles.setState(titles)
}

let loading: Promise<void> | undefined
const readers = new Set<() => void>()

/** Of all conversations, once `onTitlesRead` has told. */
export const knownTitles = (): TextMap => useTitles.getState()
export const onTitlesRead = (reader: () => void) => void readers.add(reader)

async function load() {
  const titles = await openChatHistory().titles()
  // What this window has learned meanwhile is newer.
  useTitles.setState((known) => ({ ...titles, ...known }))
  for (const reader of readers) reader()
}

/** The title of a conversation, if it has one yet. The stored ones are read once for the whole window. */
export function useConversationTitle(id: string): string | undefined {
  useEffect(() => {
    if (loading) return
    loading = load().catch((error) => {
      loading = undefined
      console.error('[chat] titles could not be read:', error)
      reportPersistenceError(errorText(error))
    })
  }, [])
  return useTitles((titles) => titles[id] || undefined)
}
