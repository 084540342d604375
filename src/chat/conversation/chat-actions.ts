import type { CardEvent } from '../cards/card-actions'
import type { SentFile } from '../model/sent-files'

/** What the column of a conversation asks of the assistant. */
export interface ChatActions {
  /** Sends a message now, after the running request or instead of it, as the user prefers. */
  send: (text: string, files?: readonly SentFile[]) => void
  /** Sends a message that a button has written in the user's name. */
  sendPrepared: (text: string) => void
  /** Asks at once, and not in the user's name. */
  ask: (text: string) => void
  /** Stops the request and what was to follow it. */
  pause: () => void
  /** Sends another text in the place of a message; what was said since then goes. */
  editMessage: (id: string, text: string, files?: readonly SentFile[]) => void
  /** With a question goes what was said since. */
  deleteMessage: (id: string) => void
  startOver: () => void
  act: (event: CardEvent) => void
  /** Shows an operation that somebody names: "GET /pets". */
  openRef: (ref: string) => void
  /** Does what a button below an answer says. */
  doMessageAction: (id: string) => void
}
