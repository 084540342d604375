/*
 * Builds what the scenario panel draws from four sources: the stage says which card and which kind
 * of view, the store has the card, testData its values, and the active spec the document. The
 * result is worked out anew when one of them changes. It is undefined while nothing is chosen, the
 * card isn't found, its report isn't there or the document yields no inventory.
 */
import { useMemo } from 'react'
import { useStore } from 'zustand'
import type { LiveConversation } from '../../assistant/live-conversation'
import { analyzePlan } from '../../assistant/scenarios/own-variables'
import { planOf } from '../../assistant/scenarios/plan-cards'
import { findCard } from '../../chat/model/change-cards'
import { useActiveSpec } from '../../documents/active-document/active-spec'
import { buildApiInventory } from '../../openapi/inventory/build-inventory'
import type { ScenarioPlanCard } from '../../scenario/model/cards/plan-card'
import type { ScenarioReportCard } from '../../scenario/model/cards/report-card'
import { analyzeScenarioDataFlow } from '../../scenario/model/flow/data-flow'
import type { ScenarioPayload } from '../../scenario/panel/scenario-payload'

/** What the user looks at of a plan or a run, as its card and the document stand now. */
export function useScenarioPayload({
  documentId,
  store,
  stage,
  scenarios,
}: LiveConversation): ScenarioPayload | undefined {
  const preview = useStore(stage, (state) => state.scenarioPreview)
  // Without a preview this passes on the empty value and searches no messages.
  const card = useStore(store, ({ messages }) => preview && findCard(messages, preview.cardId))
  const values = useStore(scenarios.testData, (all) => preview && all[preview.cardId])
  const document = useActiveSpec((spec) => spec.whole)
  return useMemo(() => {
    if (!preview || !card) return undefined
    const { kind } = preview
    // A report needs no document, so it is settled before the inventory can end the function.
    if (kind === 'report') {
      const { report } = card as unknown as ScenarioReportCard
      return report && { kind, report }
    }
    const inventory = buildApiInventory(document)
    if (!inventory) return undefined
    const plan = planOf(card as unknown as ScenarioPlanCard)
    // The list of what is asked for keeps what was given.
    if (kind === 'data') return { kind, plan: analyzeScenarioDataFlow(plan, inventory), values: values ?? {} }
    return { kind, plan: analyzePlan(documentId, plan, inventory, values ?? {}) }
  }, [preview, card, values, document])
}
