/*
 * Remembers which message was sent last and writes the next arrival into its group as the
 * response.
 */
import { longestReply } from '../../../request/model/sending/message-groups'
import type { DebugSessionStore } from '../debug-session-store'
import { payloadText } from '../model/cut-payload'

/** The next WebSocket message that arrives belongs to the one that was sent last. */
export interface AwaitedReply {
  expect: (messageId: string) => void
  take: (data: unknown) => void
  forget: () => void
}

export function createAwaitedReply(store: DebugSessionStore): AwaitedReply {
  let awaitedBy: string | undefined
  const forget = () => {
    awaitedBy = undefined
    if (store.getState().awaitingMessage) store.setState({ awaitingMessage: false })
  }
  return {
    expect(messageId) {
      // Sending again before a reply has come replaces the one that was waiting.
      awaitedBy = messageId
      store.setState({ awaitingMessage: true })
    },
    take(data) {
      // An arrival that nobody waits for, such as a second reply, changes no group.
      if (awaitedBy === undefined) return
      // Kept aside because forget clears it before the groups are updated.
      const id = awaitedBy
      const response = payloadText(data).slice(0, longestReply)
      forget()
      store
        .getState()
        .setMessageGroups((groups) =>
          groups.map((group) => (group.id === id ? { ...group, response } : group)),
        )
    },
    forget,
  }
}
