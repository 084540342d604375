/*
 * Passes a prompt waiting in the troubleshoot store on to the conversation. While the history is
 * being read the prompt stays where it is; the effect runs again once that is over.
 */
import { useEffect } from 'react'
import { useStore } from 'zustand'
import type { LiveConversation } from '../../assistant/live-conversation'
import { showColumn } from '../../chat/show-conversation'
import { useTroubleshootStore } from '../../platform/panels/troubleshoot-store'

/** Sends what other screens ask the assistant, as soon as it knows the conversation. */
export function usePrompts({ store, stage, sendPrepared }: LiveConversation) {
  const { prompt, promptNonce, consumePrompt } = useTroubleshootStore()
  const isReading = useStore(store, ({ history }) => history === 'reading')
  useEffect(() => {
    if (prompt === null || isReading) return
    // Taken from the store before it is sent.
    consumePrompt(promptNonce)
    showColumn()
    stage.setState({ isOpen: true })
    sendPrepared(prompt)
  }, [prompt, isReading])
}
