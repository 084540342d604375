import type { ChatCard, ChatMessage } from './chat-session'

/** Changes cards wherever they stand. What has no changed card stays the same object and is not drawn again. */
export const changeCards = (messages: ChatMessage[], change: (card: ChatCard) => ChatCard): ChatMessage[] =>
  messages.map((message) => {
    const cards = message.cards?.map(change)
    return cards?.some((card, index) => card !== message.cards![index]) ? { ...message, cards } : message
  })

export const findCard = (messages: readonly ChatMessage[], cardId: string): ChatCard | undefined =>
  messages.flatMap(({ cards = [] }) => cards).find((card) => card.cardId === cardId)
