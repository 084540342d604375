import { useEffect } from 'react'
import { create } from 'zustand'
import { persistenceErrorEvent } from '../workspace/documents/document-storage'

/** By conversation: what its first question was. A conversation without one is not in here. */
export const useConversationTitles = create<Record<string, string>>()(() => ({}))

let loading: Promise<void> | undefined

async function load() {
  const answer = await window.chatSessionsApi?.titles?.()
  if (answer?.success === false) throw new Error(answer.error || 'Chat titles could not be read.')
  // What this window has learned meanwhile is newer.
  if (answer) useConversationTitles.setState((known) => ({ ...answer.titles, ...known }))
}

/** The title of a conversation, if it has one yet. The stored ones are read once for the whole window. */
export function useConversationTitle(id: string): string | undefined {
  useEffect(() => {
    if (loading) return
    loading = load().catch((error) => {
      loading = undefined
      console.error('[chat] titles could not be read:', error)
      window.dispatchEvent(new CustomEvent(persistenceErrorEvent))
    })
  }, [])
  return useConversationTitles((titles) => titles[id])
}
