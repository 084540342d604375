import type { ChatCard, PatchCard } from './cards'
import { cardsOf } from './change-cards'
import type { ChatMessage } from './chat-session'

// A proposal waits until its user decides, however much is said meanwhile. What goes on by itself only heeds those that
// are still the matter: a forgotten one must stop nothing.

/** What was taken back waits as well, but nobody asks for it. */
const isOpen = ({ status = 'pending', isTakenBack }: PatchCard): boolean =>
  status === 'pending' && !isTakenBack

export const openProposals = (messages: readonly ChatMessage[]): PatchCard[] =>
  cardsOf(messages, 'patch').filter(isOpen)

export const takenBack = (messages: readonly ChatMessage[]): PatchCard[] =>
  cardsOf(messages, 'patch').filter(({ status, isTakenBack }) => status === 'pending' && isTakenBack)

/** The assistant's last message, if there is one. */
export const latestReply = (messages: readonly ChatMessage[]): ChatMessage[] =>
  messages.filter(({ role }) => role === 'assistant').slice(-1)

/** Those that came with a card or after it. */
export function openSince(messages: readonly ChatMessage[], cardId: string): PatchCard[] {
  const holds = ({ cards = [] }: { cards?: ChatCard[] }) => cards.some((card) => card.cardId === cardId)
  const from = messages.findLastIndex(holds)
  return from < 0 ? [] : openProposals(messages.slice(from))
}
