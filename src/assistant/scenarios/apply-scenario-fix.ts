import type { Conversation } from '../../chat/conversation/conversation'
import type { ScenarioFixCard } from '../../chat/model/cards'
import { i18n } from '../../locales/i18n'
import type { ScenarioFlow } from './scenario-flow'

/** Changes a plan as the assistant has proposed after a failed run. */
export async function applyScenarioFix(
  { append, replaceCard }: Conversation,
  { refinePlan }: Pick<ScenarioFlow, 'refinePlan'>,
  card: ScenarioFixCard,
): Promise<void> {
  const { cardId, planCardId, instruction } = card
  if (!cardId || !planCardId) return append(i18n.t('aiChat.host.scenarioFixStale'))
  const { ok } = await refinePlan(planCardId, instruction)
  if (ok) replaceCard(cardId, { ...card, applied: true })
}
