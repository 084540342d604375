import { useAssistantPreferences } from '../../chat/composer/assistant-preferences'
import { attached } from '../../chat/composer/draft'
import type { Conversation } from '../../chat/conversation/conversation'
import { isRunning, type QueuedSend } from '../../chat/conversation/conversation-state'
import { i18n } from '../../locales/i18n'
import { readShortReply } from './short-reply'

/**
 * Decides when a message goes out: now, after the running work, or in place of it. A test is never broken off for one: it
 * would leave behind what it has made.
 */
export function createSendControl(conversation: Conversation, route: (message: QueuedSend) => void) {
  const { store, stop, draft } = conversation
  const say = (key: string) => store.setState({ status: () => i18n.t(`aiChat.status.${key}`) })

  store.subscribe(({ running, queued }, before) => {
    if (running.length > 0 || before.running.length === 0 || !queued) return
    store.setState({ queued: null })
    route(queued)
  })

  /** What is sent while something waits goes out with it. */
  function wait(message: QueuedSend) {
    store.setState(({ queued }) => ({
      quote: null,
      queued: queued
        ? {
            ...queued,
            ...message,
            text: `${queued.text}\n\n${message.text}`,
            files: [...(queued.files ?? []), ...(message.files ?? [])],
          }
        : message,
    }))
  }

  return {
    send(message: QueuedSend) {
      if (!message.text.trim() && !message.files?.length) return
      const state = store.getState()
      if (!isRunning(state, 'request') && !isRunning(state, 'scenario')) return route(message)
      const isTested = isRunning(state, 'scenario')
      // "Stop!" can't wait until the end.
      if (isTested && readShortReply(message.text) === 'no') {
        conversation.say(message.text, { isDone: true })
        return stop('scenario')
      }
      const isPatient = isTested || useAssistantPreferences.getState().sendMode === 'queue'
      say(isPatient ? 'queued' : 'interrupted')
      wait(isPatient ? { ...message, isEarly: true } : message)
      if (!isPatient) stop()
    },

    /** Sends a message in the place of one that was said, and of all that followed it. */
    resend(message: QueuedSend) {
      const isBusy = isRunning(store.getState())
      store.setState({ queued: isBusy ? message : null })
      if (isBusy) stop('request')
      else route(message)
    },

    /** Stops all that goes on; what waited behind it goes back to where it was written. */
    pause() {
      const { queued } = store.getState()
      store.setState({ queued: null })
      const { text, attachments } = draft.getState()
      if (queued && !queued.isPrepared && !text && attachments.length === 0)
        draft.setState({ text: queued.text, attachments: attached(queued.files ?? []) })
      stop()
      say('paused')
    },
  }
}
