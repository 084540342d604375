import { createStore } from 'zustand'
import { newId } from '../../base/id'
import type { Conversation } from '../../chat/conversation/conversation'
import { cardsOf, findCard } from '../../chat/model/change-cards'
import { readWholeText } from '../../documents/read-document'
import { useDocumentStore } from '../../documents/use-document-store'
import type { OpenApiDocument } from '../../openapi/document'
import type { ApiInventory } from '../../openapi/inventory/api-inventory'
import { buildApiInventory } from '../../openapi/inventory/build-inventory'
import { isSecretVariable } from '../../request/model/variables'
import { type DataFormCard, dataFormCard } from '../../scenario/model/cards/data-form-card'
import { type ScenarioPlanCard, scenarioPlanCard } from '../../scenario/model/cards/plan-card'
import type { ScenarioDataFlow } from '../../scenario/model/flow/data-flow'
import { privateCells } from '../../scenario/model/plan/private-values'
import type { ScenarioDefinition } from '../../scenario/model/plan/scenario-plan'
import { assignPlanStepIds, type KnownPlan } from '../../scenario/model/plan/step-ids'
import type { Variables } from '../../scenario/model/run/scenario-report'
import { documentState } from '../document-text'
import { analyzePlan, ownVariables } from './own-variables'

/** A document as a plan is read against it. */
export interface PlannedDocument {
  document: OpenApiDocument
  inventory: ApiInventory
  version: number
  fingerprint: string
}

export type PlanCards = ReturnType<typeof createPlanCards>

/** Typing goes on for a while before a plan is called old. */
const pause = 500

/**
 * The plans of a conversation. Each stands on its card, from which a stored conversation has it again; only what the
 * user has typed for it is kept here, and nowhere else.
 */
export function createPlanCards(conversation: Conversation) {
  const { store, append, replaceCard, documentId } = conversation
  const testData = createStore<Record<string, Variables>>(() => ({}))

  const find = (cardId: string): ScenarioPlanCard | undefined => {
    const card = findCard(store.getState().messages, cardId)
    return card?.type === 'scenario-plan' ? card : undefined
  }

  const latestId = (): string | undefined =>
    cardsOf(store.getState().messages, 'scenario-plan').at(-1)?.cardId

  /** Nothing where it has no operations. */
  async function readPlanned(): Promise<PlannedDocument | undefined> {
    const { text, version, fingerprint } = documentState(conversation)
    const document = await readWholeText(documentId, text)
    const inventory = buildApiInventory(document)
    return inventory?.endpointCount ? { document: document!, inventory, version, fingerprint } : undefined
  }

  const analyze = (cardId: string, plan: ScenarioDefinition, { inventory }: PlannedDocument) =>
    analyzePlan(documentId, plan, inventory, testData.getState()[cardId])

  function show(
    cardId: string,
    plan: ScenarioDefinition,
    analysis: ScenarioDataFlow,
    {
      before = find(cardId)?.before,
      ...stamp
    }: Pick<ScenarioPlanCard, 'specVersion' | 'before'> & {
      stale?: boolean
    },
  ) {
    const isReady = analysis.dataInputs.length === 0
    const card = scenarioPlanCard(cardId, analysis, isReady, plan, stamp)
    replaceCard(cardId, before ? { ...card, before } : card)
  }

  const formFor = (planCardId: string, analysis: ScenarioDataFlow, cardId = newId()) => ({
    ...dataFormCard(cardId, analysis),
    planCardId,
  })

  /** The newest form that asks for a plan's values. */
  const formOf = (planCardId: string): DataFormCard | undefined =>
    cardsOf(store.getState().messages, 'data-form').findLast((card) => card.planCardId === planCardId)

  const broughtFor = (planCardId: string) => {
    const plan = find(planCardId)?.raw
    return plan ? ownVariables(documentId, plan) : []
  }

  /** What must not leave this machine: all that was typed for a plan, and what its rows tell of people. */
  const typedFor = (planCardId: string): string[] => {
    const { data = [], steps = [] } = find(planCardId)?.raw ?? {}
    const rows = [...data, ...steps.flatMap(({ request }) => request?.data ?? [])]
    return [
      ...Object.values(testData.getState()[planCardId] ?? {}),
      ...broughtFor(planCardId).map(({ value }) => value),
      ...privateCells(rows),
    ]
  }

  /** What the user has typed into fields for secrets, here or before. */
  const secretsOf = (planCardId: string): string[] => {
    const given = testData.getState()[planCardId] ?? {}
    const fields = formOf(planCardId)?.fields ?? []
    return [
      ...fields.flatMap(({ name, kind }) => (kind === 'secret' && given[name]) || []),
      ...broughtFor(planCardId)
        .filter(isSecretVariable)
        .map(({ value }) => value),
    ]
  }

  /** Marks the plans that were made for another state of the document. */
  function markStale() {
    const fresh = cardsOf(store.getState().messages, 'scenario-plan').filter(({ stale }) => !stale)
    if (fresh.length === 0) return
    const { version } = documentState(conversation)
    for (const card of fresh) {
      if (card.specVersion !== version) replaceCard(card.cardId, { ...card, stale: true })
    }
  }
  let timer: ReturnType<typeof setTimeout> | undefined
  const textOf = ({ documents }: ReturnType<typeof useDocumentStore.getState>) =>
    documents.find(({ id }) => id === documentId)?.value
  const unsubscribe = useDocumentStore.subscribe((state, before) => {
    if (textOf(state) === textOf(before)) return
    clearTimeout(timer)
    timer = setTimeout(markStale, pause)
  })

  return {
    testData,
    find,
    latestId,
    readPlanned,
    analyze,
    show,
    formFor,
    formOf,
    secretsOf,
    typedFor,
    markStale,

    /** Forgets what the user has typed for variables that the changed plan sets. */
    giveWay(cardId: string, names: readonly string[]) {
      const given = Object.entries(testData.getState()[cardId] ?? {})
      testData.setState({ [cardId]: Object.fromEntries(given.filter(([name]) => !names.includes(name))) })
    },

    /** Shows a new plan, and asks for what it needs. */
    add(given: ScenarioDefinition, planned: PlannedDocument, intro: (analysis: ScenarioDataFlow) => string) {
      const plan = assignPlanStepIds(undefined, given)
      const cardId = newId()
      const analysis = analyze(cardId, plan, planned)
      const isReady = analysis.dataInputs.length === 0
      const stamp = { specVersion: planned.version }
      append(intro(analysis), [
        scenarioPlanCard(cardId, analysis, isReady, plan, stamp),
        ...(isReady ? [] : [formFor(cardId, analysis)]),
      ])
    },

    end() {
      unsubscribe()
      clearTimeout(timer)
    },
  }
}

/** The plan on a card. An older one holds only what can be seen of it. */
export function planOf({ raw, name, description, stopOnFailure, steps }: ScenarioPlanCard): KnownPlan {
  const plan: ScenarioDefinition = raw ?? {
    name,
    stopOnFailure,
    ...(description && { description }),
    steps: steps.map(({ ref, name: stepName, skip, extracts }) => ({
      ref,
      name: stepName,
      ...(skip && { skip }),
      ...(extracts.length > 0 && { request: { extract: extracts } }),
    })),
  }
  return plan.steps.every(({ id }) => id) ? (plan as KnownPlan) : assignPlanStepIds(undefined, plan)
}
