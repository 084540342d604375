import type { Conversation } from '../../chat/conversation/conversation'
import type { ToolConfirmCard } from '../../chat/model/cards'
import { cardsOf } from '../../chat/model/change-cards'
import { afterConfirmation } from '../../chat/model/own-requests'
import { i18n } from '../../locales/i18n'
import type { ConversationTools } from '../turn/conversation-tools'

/** Lets a tool run that waited for the user's word, or drops it; the card says how it went. */
export async function confirmTool(
  { replaceCard, store }: Conversation,
  tools: ConversationTools,
  card: ToolConfirmCard,
  isApproved: boolean,
  ask: (text: string) => void,
): Promise<void> {
  if (card.status !== 'awaiting') return
  const { status, error, found } = await tools.resolveConfirmation(card.confirmId, isApproved)
  // The card tells it; below the next answer nobody would know what it was about.
  tools.drainTrace()
  const isDone = status === 'applied' || status === 'denied'
  replaceCard(card.cardId, {
    ...card,
    ...(isDone ? { status } : { status: 'error', error: error || i18n.t('aiChat.host.actionIncomplete') }),
  })
  const isWaiting = cardsOf(store.getState().messages, 'tool-confirm').some(
    ({ status }) => status === 'awaiting',
  )
  const next = card.next ?? (found && 'Answer with what was found.')
  if (status === 'applied' && next && !isWaiting) ask(`${afterConfirmation} ${next}`)
}
