import { useVariablesStore } from '../../documents/variables/variables-store'
import type { ApiInventory } from '../../openapi/inventory/api-inventory'
import { homeOfDocument, substituteVariables, type Variable } from '../../request/model/variables'
import { analyzeScenarioDataFlow, type ScenarioDataFlow } from '../../scenario/model/flow/data-flow'
import { collectPlaceholders } from '../../scenario/model/flow/placeholders'
import type { ScenarioDefinition } from '../../scenario/model/plan/scenario-plan'
import type { Variables } from '../../scenario/model/run/scenario-report'

/**
 * Those that came with the document and that a plan names: an imported request signs in with them, and the document has
 * their names where their values were.
 */
export function ownVariables(documentId: string, plan: ScenarioDefinition): Variable[] {
  const named = collectPlaceholders(plan)
  const home = homeOfDocument(documentId)
  const own = useVariablesStore
    .getState()
    .variables.filter(({ enabled, serverId }) => enabled && serverId === home)
  return own.flatMap((variable) => {
    if (!variable.value || !named.includes(variable.name.trim())) return []
    try {
      return [{ ...variable, name: variable.name.trim(), value: substituteVariables(variable.value, own) }]
    } catch {
      return [] // Its user is asked.
    }
  })
}

/** Reads a plan against its document. Nobody is asked for what the document's own requests know. */
export function analyzePlan(
  documentId: string,
  plan: ScenarioDefinition,
  inventory: ApiInventory,
  typed: Variables = {},
): ScenarioDataFlow {
  const analysis = analyzeScenarioDataFlow(plan, inventory, typed)
  const missing = analysis.dataInputs.map(({ name }) => name)
  const known = ownVariables(documentId, plan).filter(({ name }) => missing.includes(name))
  if (known.length === 0) return analysis
  const values = Object.fromEntries(known.map(({ name, value }) => [name, value]))
  return analyzeScenarioDataFlow(plan, inventory, { ...values, ...typed })
}
