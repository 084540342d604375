import { type ComponentType, useContext } from 'react'
import { ChunkErrorBoundary } from '../../ui-kit/chunk-error-boundary'
import { Skeleton } from '../../ui-kit/skeleton'
import type { CardEvent, CardProps } from '../cards/card-actions'
import { cardTable } from '../cards/card-table'
import type { CardType, ChatCard as StoredCard } from '../model/cards'
import { CardsDisabled, FollowNext, useChat, useChatState } from './chat-context'

type AnyCard = CardProps<CardType>

/** A card in the look of its type; one of a type that nobody knows is left out. */
export function ChatCard({ card }: { card: StoredCard }) {
  const { act } = useChat()
  const { type, cardId = '' } = card
  const disabled = useContext(CardsDisabled)
  const followNext = useContext(FollowNext)
  const error = useChatState(({ patchErrors }) => patchErrors.get(cardId))
  const hasDiff = useChatState(({ appliedDiffs }) => appliedDiffs.has(cardId))
  if (!Object.hasOwn(cardTable, type)) return null
  const View = cardTable[type] as ComponentType<AnyCard>
  return (
    <ChunkErrorBoundary scope="chat-card" shows={card} loading={<Skeleton width="100%" height={96} />}>
      <View
        card={card}
        act={(action) => {
          // What somebody chooses from a menu comes at the end, and the menu may be far above.
          if (type === 'capability') followNext()
          act({ type, card, action } as unknown as CardEvent)
        }}
        {...{ disabled, error, hasDiff }}
      />
    </ChunkErrorBoundary>
  )
}
