import { hasModel } from '../../ai/ai-backend'
import { clipped } from '../../base/clipped'
import type { Conversation } from '../../chat/conversation/conversation'
import type { QueuedSend } from '../../chat/conversation/conversation-state'
import type { PatchCard, ToolConfirmCard } from '../../chat/model/cards'
import { cardsOf, changeCards, findCard } from '../../chat/model/change-cards'
import { i18n } from '../../locales/i18n'
import { mentionedRefs } from '../../openapi/operation-ref'
import { asksForTest, parseScenarioInstruction } from '../../scenario/model/chat-instruction'
import { stepRef } from '../../scenario/model/plan/scenario-plan'
import type { Proposals } from '../proposals/proposals'
import type { ScenarioFlow } from '../scenarios/scenario-flow'
import { bareStage, type Stage } from '../stage'
import type { WithdrawnProposal } from '../turn/chat-request'
import type { AskedAbout } from '../turn/request-runner'
import { isGreeting, isHelpRequest } from './menu-request'
import type { ShortReply } from './short-phrases'
import { isToolConfirmation, readShortReply } from './short-reply'

export interface MessageRouterParts {
  stage: Stage
  proposals: Proposals
  scenarios: ScenarioFlow
  ask: (text: string, about: AskedAbout) => void
  confirmTool: (card: ToolConfirmCard, isApproved: boolean) => void
  showMenu: () => void
  /** The work of importing the text, where it is something that can be imported. */
  importOf: (text: string) => (() => void) | undefined
}

/** Does what a message asks for. What needs no model is done at once. */
export function createMessageRouter({ store, say }: Conversation, parts: MessageRouterParts) {
  const { stage, proposals, scenarios, ask, confirmTool, showMenu, importOf } = parts

  /** Proposals of which the user was told what they delete. */
  const warned = new Set<string>()

  return async ({ text, quote, title, isPrepared }: QueuedSend): Promise<void> => {
    const answer = quote || isPrepared ? undefined : directAnswer(text)
    if (answer) {
      say(text, { isDone: true })
      return answer()
    }
    const withdrawn = supersede()
    say(text, { quote, title })
    if (quote?.kind === 'scenario-plan') return void (await scenarios.refinePlan(quote.target, text))
    if (quote) {
      return ask(`Regarding endpoint ${quote.target}: ${text}`, { chosen: quote.target, withdrawn })
    }
    if (isPrepared) return ask(text, { withdrawn })
    if (isForLatestPlan(text) && (await scenarios.handleChatInstruction(text))) return
    const refs = [...new Set(mentionedRefs(text))]
    if (refs.length > 0 && !hasModel() && asksForTest(text)) return scenarios.planScenario(text, refs)
    ask(text, { withdrawn })
  }

  function directAnswer(text: string): (() => void) | undefined {
    const reply = readShortReply(text)
    const { messages } = store.getState()
    const latest = messages.filter(({ role }) => role === 'assistant').slice(-1)
    const proposed = cardsOf(latest, 'patch').findLast(({ status }) => status === 'pending')
    const tool = cardsOf(latest, 'tool-confirm').find(({ status }) => status === 'awaiting')
    if (reply && proposed) return () => decide(reply, proposed)
    if (tool && (reply === 'no' || reply === 'reject all' || (reply && isToolConfirmation(text)))) {
      return () => confirmTool(tool, isToolConfirmation(text))
    }
    // Descriptions of requests ask for help, too.
    const bring = importOf(text)
    if (bring) return bring
    const isFirst = !messages.some(({ role }) => role === 'user')
    return isHelpRequest(text) || (isFirst && isGreeting(text)) ? showMenu : undefined
  }

  function decide(reply: ShortReply, { cardId = '' }: PatchCard) {
    const act = reply === 'yes' || reply === 'apply all' ? consent : proposals.reject
    if (reply === 'yes' || reply === 'no') return act(cardId)
    for (const id of store.getState().pendingPatches.keys()) {
      // An earlier one may have taken its place.
      if (store.getState().pendingPatches.has(id)) act(id)
    }
  }

  /** A mere "yes" may have overlooked what goes: that takes another one. */
  function consent(id: string) {
    const card = findCard(store.getState().messages, id)
    const gone = (card?.type === 'patch' && card.lost?.whole) || []
    if (gone.length === 0 || warned.has(id)) return proposals.apply(id)
    warned.add(id)
    proposals.fail(id, i18n.t('aiChat.host.deletesToo', { parts: clipped(gone.join(', '), 300) }))
  }

  /** What is asked now takes the place of all that was open: answers the proposals among that. */
  function supersede(): WithdrawnProposal[] {
    const open = cardsOf(store.getState().messages, 'patch').filter(({ status }) => status === 'pending')
    store.setState(({ messages }) => ({
      ...{ pendingPatches: new Map(), questions: new Map(), patchErrors: new Map(), quote: null },
      messages: changeCards(messages, (card) => {
        if (card.type === 'patch' && card.status === 'pending') return { ...card, status: 'superseded' }
        return card.type === 'question' && !card.answered ? { ...card, answered: true } : card
      }),
    }))
    stage.setState(bareStage)
    return open.map(({ summary, ops }) => ({ summary, ops }))
  }

  function isForLatestPlan(text: string): boolean {
    const plan = scenarios.planOf(scenarios.latestPlanCardId() ?? '')
    if (!plan) return false
    const { run, refine, iterations, stopOnFailure } = parseScenarioInstruction(text)
    if (refine) return true
    if (!run && iterations === undefined && stopOnFailure === undefined) return false
    // Whoever names other endpoints wants those tested.
    const tested = plan.steps.map(stepRef)
    return mentionedRefs(text).every((ref) => tested.includes(ref))
  }
}
