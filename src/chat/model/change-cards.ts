import type { CardOf, CardType, ChatCard } from './cards'
import type { ChatMessage } from './chat-session'

/** Changes cards wherever they stand. What has no changed card stays the same object and is not drawn again. */
export const changeCards = (messages: ChatMessage[], change: (card: ChatCard) => ChatCard): ChatMessage[] =>
  messages.map((message) => {
    const cards = message.cards?.map(change)
    return cards?.some((card, index) => card !== message.cards![index]) ? { ...message, cards } : message
  })

/** All cards of one type, oldest first. */
export const cardsOf = <Type extends CardType>(
  messages: readonly ChatMessage[],
  type: Type,
): CardOf<Type>[] =>
  messages.flatMap(({ cards = [] }) => cards).filter((card): card is CardOf<Type> => card.type === type)

export const findCard = (messages: readonly ChatMessage[], cardId: string): ChatCard | undefined =>
  messages.flatMap(({ cards = [] }) => cards).find((card) => card.cardId === cardId)
