import { isRecord } from '../base/record'

/** What a stored conversation is called in lists: the first thing that the user said. Empty before that. */
export function conversationTitle(session: unknown): string {
  const messages = isRecord(session) && Array.isArray(session.messages) ? session.messages : []
  const first = messages.find(
    (message) => message?.role === 'user' && typeof message.content === 'string' && message.content.trim(),
  )
  return first ? first.content.replace(/\s+/g, ' ').trim().slice(0, 120) : ''
}
