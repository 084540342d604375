import type { Conversation } from '../../chat/conversation/conversation'
import type { ChatMessage } from '../../chat/model/chat-session'

/**
 * Removes a message; with a question goes all that was said since, and what waited there for the user. False where
 * there is none, or none of that role.
 */
export function removeMessages({ store }: Conversation, id: string, role?: ChatMessage['role']): boolean {
  const { messages, pendingPatches, questions } = store.getState()
  const index = messages.findIndex((message) => message.id === id)
  const message = messages[index]
  if (!message || (role && message.role !== role)) return false
  const left = messages.toSpliced(index, message.role === 'user' ? messages.length : 1)
  const cards = new Set(left.flatMap(({ cards = [] }) => cards.map(({ cardId }) => cardId)))
  const shown = <Value>(waiting: ReadonlyMap<string, Value>) =>
    new Map([...waiting].filter(([cardId]) => cards.has(cardId)))
  store.setState({ messages: left, pendingPatches: shown(pendingPatches), questions: shown(questions) })
  return true
}
