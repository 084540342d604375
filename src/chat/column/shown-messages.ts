import type { ChatMessage } from '../model/chat-session'

/**
 * A conversation as it is shown: its greeting in the language of the interface, and at its end the answer that is
 * waited for.
 *
 * @param waitingSince when the wait began; nothing while nobody waits
 */
export function shownMessages(
  messages: ChatMessage[],
  translate: (key: string) => string,
  waitingSince?: number,
): ChatMessage[] {
  const shown = messages.map((message) =>
    message.role === 'assistant' && message.greetingKey
      ? { ...message, content: translate(message.greetingKey) }
      : message,
  )
  if (waitingSince === undefined) return shown
  const answer = {
    id: 'loading',
    role: 'assistant',
    content: '',
    cards: [],
    timestamp: waitingSince,
  } as const
  return [...shown.filter(({ id }) => id !== answer.id), { ...answer, cards: [], loading: true }]
}
