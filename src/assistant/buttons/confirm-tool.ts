import type { Conversation } from '../../chat/conversation/conversation'
import type { ToolConfirmCard } from '../../chat/model/cards'
import { i18n } from '../../locales/i18n'
import type { ConversationTools } from '../turn/conversation-tools'

/** Lets a tool run that waited for the user's word, or drops it; the card says how it went. */
export async function confirmTool(
  { replaceCard }: Conversation,
  tools: ConversationTools,
  card: ToolConfirmCard,
  isApproved: boolean,
): Promise<void> {
  if (card.status !== 'awaiting') return
  const { status, error } = await tools.resolveConfirmation(card.confirmId, isApproved)
  const isDone = status === 'applied' || status === 'denied'
  replaceCard(card.cardId, {
    ...card,
    ...(isDone ? { status } : { status: 'error', error: error || i18n.t('aiChat.host.actionIncomplete') }),
  })
}
