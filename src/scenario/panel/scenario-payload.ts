import type { ScenarioDataFlow } from '../model/flow/data-flow'
import type { ScenarioReport, Variables } from '../model/run/scenario-report'

/** What the panel shows of a plan or of a run. */
export type ScenarioPayload =
  /** `values` are those that the user has given. */
  | { kind: 'data'; plan: ScenarioDataFlow; values: Variables }
  | { kind: 'variables' | 'assertions'; plan: ScenarioDataFlow }
  | { kind: 'report'; report: ScenarioReport }
