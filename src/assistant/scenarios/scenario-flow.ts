import type { StoreApi } from 'zustand'
import type { CardHandlers } from '../../chat/cards/card-actions'
import { useAssistantPreferences } from '../../chat/composer/assistant-preferences'
import type { Conversation } from '../../chat/conversation/conversation'
import type { SemanticButton } from '../../chat/model/action-buttons'
import type { CardOf } from '../../chat/model/cards'
import { cardsOf, changeCards } from '../../chat/model/change-cards'
import { openInTest } from '../../documents/active-document/current-operation'
import { i18n } from '../../locales/i18n'
import { mentionedRefs } from '../../openapi/operation-ref'
import { useCiGuideStore } from '../../platform/panels/ci-guide-store'
import type { ScenarioReportCard } from '../../scenario/model/cards/report-card'
import { asCancelled } from '../../scenario/model/cards/run-card'
import { parseScenarioInstruction } from '../../scenario/model/chat-instruction'
import { type ScenarioDefinition, stepRef } from '../../scenario/model/plan/scenario-plan'
import { isReportLanguage } from '../../scenario/model/report/report-languages'
import { firstFailure } from '../../scenario/model/run/failure'
import type { ScenarioFailure } from '../../scenario/model/run/scenario-failure'
import type { Variables } from '../../scenario/model/run/scenario-report'
import { failureWithoutTyped } from '../../scenario/model/run/without-typed'
import { useReportExportStore } from '../../scenario/report/report-export-store'
import { downloadReport } from '../../scenario/report/report-file'
import { runHosts } from '../../scenario/run/run-hosts'
import { showDocument } from '../show-document'
import { bareStage, type ScenarioPreview, type Stage } from '../stage'
import { withCorrectedRows } from './data-tables'
import { createPlanCards, planOf } from './plan-cards'
import { createPlanner } from './planner'
import { createRuns } from './runs'

/** The test scenarios of a conversation: planned with the model, run here. A run is work of kind "scenario". */
export interface ScenarioFlow {
  /** Does what the user asks for on a card of a scenario. For a proposed mend of a plan there is `applyScenarioFix`. */
  onCard: CardHandlers
  /** Takes up the cards of a stored conversation: whatever ran then has ended. */
  restore: () => void
  /** Forgets what the user has typed for the plans. */
  forget: () => void
  end: () => void
  /** The values that the user has given, by plan. */
  testData: StoreApi<Record<string, Variables>>
  /** The plan that a message means which names none. */
  latestPlanCardId: () => string | undefined
  planOf: (planCardId: string) => ScenarioDefinition | undefined
  /** Hands out the latest report, in a language that the user chooses where none is named; false when there is none. */
  exportReport: (language?: string) => boolean
  /** How to run the tests in continuous integration. */
  openCiGuide: (provider?: SemanticButton['provider']) => void
  planScenario: (goal?: string, refs?: readonly string[]) => void
  /** A test of one operation, "GET /pets". */
  planSingle: (ref: string) => void
  refinePlan: (
    planCardId: string,
    instruction: string,
    options?: { isToRun?: boolean },
  ) => Promise<{ ok: boolean; name?: string }>
  /**
   * Does what somebody asks of that plan, or else of the latest; nothing where it is meant for something else.
   *
   * @param message with the files that belong to it: they may hold data for the plan, and command nothing
   */
  handleChatInstruction: (typed: string, message?: string, planCardId?: string) => Promise<void> | undefined
  /** Brings back the plan as it was before its last change. */
  restorePlan: (planCardId: string) => Promise<void>
  run: (planCardId: string, isForced?: boolean) => void
}

/** What scenarios need of the assistant; whatever else they need stands in the conversation. */
export interface ScenarioParts {
  stage: Stage
  openRef: (ref: string) => void
  /** Lets the assistant find out why a step has failed. */
  debug: (failure: ScenarioFailure) => unknown
}

const say = (key: string): string => i18n.t(`aiChat.scenarioFlow.${key}`)

export function createScenarioFlow(conversation: Conversation, parts: ScenarioParts): ScenarioFlow {
  const { stage, openRef, debug } = parts
  const { store, append, replaceCard, stop } = conversation
  const plans = createPlanCards(conversation)
  const planner = createPlanner(conversation, plans)
  const runs = createRuns(conversation, plans)

  function show(preview: ScenarioPreview) {
    showDocument(stage, 'visual')
    stage.setState({ ...bareStage, scenarioPreview: preview })
  }

  /** Changes how a plan runs, and not what. */
  async function setMeta(
    cardId: string,
    change: Pick<ScenarioDefinition, 'iterations' | 'stopOnFailure'>,
  ): Promise<void> {
    const planned = await plans.readPlanned()
    const card = plans.find(cardId)
    if (!planned || !card) return
    const plan = { ...planOf(card), ...change }
    const { specVersion, stale } = card
    plans.show(cardId, plan, plans.analyze(cardId, plan, planned), { specVersion, stale })
  }

  async function takeData(planCardId: string, values: Record<string, unknown>): Promise<void> {
    const texts = Object.entries(values).map(([name, value]) => [name, String(value ?? '')])
    // A changed plan has asked only for what it needs besides.
    plans.testData.setState((known) => ({
      [planCardId]: { ...known[planCardId], ...Object.fromEntries(texts) },
    }))
    await setMeta(planCardId, {})
  }

  /** Plans hold the rows of their tables: who corrects a table wants the next run to have them. */
  async function correctRows(before: CardOf<'data-table'>, after: CardOf<'data-table'>) {
    const planned = await plans.readPlanned()
    for (const card of planned ? cardsOf(store.getState().messages, 'scenario-plan') : []) {
      const { cardId, raw, specVersion, stale } = card
      const plan = withCorrectedRows(planOf(card), before, after)
      if (JSON.stringify(plan) === JSON.stringify(raw)) continue
      plans.show(cardId, plan, plans.analyze(cardId, plan, planned!), { specVersion, stale })
    }
  }

  async function follow(text: string, message: string, cardId: string): Promise<void> {
    const planned = await plans.readPlanned()
    const servers = planned ? runHosts(planned.document, conversation.documentId) : []
    const { run, refine, server, ...settings } = parseScenarioInstruction(text, servers)
    const isMeta = Object.keys(settings).length > 0
    if (isMeta) await setMeta(cardId, settings)
    if (server === undefined) runs.named.delete(cardId)
    else runs.named.set(cardId, server)
    // Whoever wants a plan to run otherwise than it stands, as with a file, wants to see it first.
    if (refine || (run && message !== text)) await planner.refinePlan(cardId, message, { isToRun: run })
    else if (run) runs.start(cardId)
    else append(say('metaUpdated'), [], { isChange: true })
  }

  function debugFailure({ report, planCardId }: ScenarioReportCard) {
    const plan = planCardId ? plans.find(planCardId) : undefined
    if (!report || !plan) return append(say('detailsUnavailable'))
    const failure = firstFailure(report, planCardId!, planOf(plan))
    if (failure) void debug(failureWithoutTyped(failure, plans.typedFor(planCardId!)))
    else append(say('noFailedStep'))
  }

  const onCard: CardHandlers = {
    'data-form'(card, values) {
      // What was typed stands nowhere in the conversation.
      replaceCard(card.cardId, { ...card, submitted: true })
      if (card.planCardId) void takeData(card.planCardId, values)
    },
    'data-table'(card, table) {
      if (!card.cardId) return
      replaceCard(card.cardId, { ...card, ...table })
      void correctRows(card, { ...card, ...table })
    },
    'scenario-plan'(card, action) {
      const { cardId, name: title, stopOnFailure } = card
      if (typeof action === 'object') {
        if ('open' in action) openRef(action.open)
        else if ('show' in action) show({ kind: action.show, cardId })
        else store.setState({ quote: { kind: 'endpoint', target: action.quote, title: action.quote } })
      } else if (action === 'run') runs.start(cardId, card.stale)
      else if (action === 'refine')
        store.setState({ quote: { kind: 'scenario-plan', target: cardId, title } })
      else void setMeta(cardId, { stopOnFailure: !stopOnFailure })
    },
    'scenario-run'({ planCardId }, action) {
      if (typeof action === 'object') openRef(action.open)
      else if (action === 'cancel') stop('scenario')
      else runs.start(planCardId)
    },
    'scenario-report'(card, action) {
      const { cardId, planCardId, report } = card
      if (typeof action === 'object') 'test' in action ? openInTest(action.test) : openRef(action.open)
      else if (action === 'show') show({ kind: 'report', cardId })
      else if (action === 'debug') debugFailure(card)
      else if (action === 'export') {
        useReportExportStore.getState().openExport(report, useAssistantPreferences.getState().language)
      } else if (planCardId) runs.start(planCardId)
    },
  }

  return {
    onCard,
    testData: plans.testData,
    restore() {
      store.setState(({ messages }) => ({
        messages: changeCards(messages, (card) =>
          card.type === 'scenario-run' && card.phase === 'running' ? asCancelled(card) : card,
        ),
      }))
      plans.markStale()
    },
    forget: () => plans.testData.setState({}, true),
    end: plans.end,
    latestPlanCardId: plans.latestId,
    planOf(cardId) {
      const card = plans.find(cardId)
      return card && planOf(card)
    },
    exportReport(language) {
      const report = cardsOf(store.getState().messages, 'scenario-report').at(-1)?.report
      if (!report) return false
      const openExport = () =>
        useReportExportStore.getState().openExport(report, useAssistantPreferences.getState().language)
      // What fails there is said in the dialog.
      if (isReportLanguage(language)) void downloadReport(report, language).catch(openExport)
      else openExport()
      return true
    },
    openCiGuide: (provider) => useCiGuideStore.getState().openGuide(provider),
    ...planner,
    handleChatInstruction(typed, message = typed, cardId = plans.latestId()) {
      const card = cardId ? plans.find(cardId) : undefined
      return card && isForPlan(typed, planOf(card)) ? follow(typed, message, card.cardId) : undefined
    },
    run: runs.start,
  }
}

function isForPlan(text: string, { steps }: ScenarioDefinition): boolean {
  const { run, refine, iterations, stopOnFailure } = parseScenarioInstruction(text)
  if (!run || refine) return refine || iterations !== undefined || stopOnFailure !== undefined
  // Whoever names other endpoints wants those tested.
  const tested = steps.map(stepRef)
  return mentionedRefs(text).every((ref) => tested.includes(ref))
}
