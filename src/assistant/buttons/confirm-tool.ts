import { clipped } from '../../base/clipped'
import type { Conversation } from '../../chat/conversation/conversation'
import type { ToolConfirmCard } from '../../chat/model/cards'
import { cardsOf } from '../../chat/model/change-cards'
import { withTurns } from '../../chat/model/conversation-memory'
import { afterConfirmation } from '../../chat/model/own-requests'
import { i18n } from '../../locales/i18n'
import { findAssistantTool } from '../tools/tool-catalog'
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
  const outcome = { applied: 'confirmed', denied: 'declined', missing: 'failed', error: 'failed' }[status]
  // Until the user agrees, nobody learns what was found.
  const about = findAssistantTool(card.tool)?.isShownFirst ? card.title : card.detail || card.title
  const note = `[${outcome}] ${card.tool}: ${found ?? clipped(about, 300)}${error ? ` (${error})` : ''}`
  store.setState(({ memory }) => ({ memory: withTurns(memory, { role: 'user', content: note }) }))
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
