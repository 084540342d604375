import type { JsonObject } from '../../../base/record'

/** The failed step of a test as the assistant gets to see it: what matters of it, and no secrets. */
export interface ScenarioFailure {
  planCardId: string
  scenarioName: string
  /** The step's position in the plan. */
  stepIndex: number
  stepId?: string
  /** The operation that it calls, as "METHOD /path". */
  ref: string
  stepName?: string
  error?: string
  /** What has left the machine, and what came back: members of a report's step, cut to what can be read. */
  request?: JsonObject
  response?: JsonObject
  assertionsFailed?: { name: string; error?: string }[]
  variables?: Record<string, string>
}
