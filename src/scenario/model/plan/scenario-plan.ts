import type { Check } from '../checks/check-kinds'

/** Cells by the name of their column. In requests they stand as {{column}}. */
export type DataRow = Record<string, string>

/** Takes a value out of an answer, for the steps that follow. */
export type ScenarioExtract =
  | { name: string; from: 'body'; path: string }
  | { name: string; from: 'header'; key: string }
  | { name: string; from: 'status' }

/** What must hold for an answer. */
export type ScenarioAssertion = { name: string } & Check

/** What goes into a request. Any text in it may hold {{name}}. */
export interface ScenarioValues {
  path?: Record<string, unknown>
  query?: Record<string, unknown>
  header?: Record<string, unknown>
  cookie?: Record<string, unknown>
  querystring?: Record<string, unknown>
  body?: unknown
  contentType?: string
}

export interface ScenarioRequest {
  scripts?: { preRequest?: string; test?: string }
  values?: ScenarioValues
  serverUrl?: string
  extract?: ScenarioExtract[]
  assertions?: ScenarioAssertion[]
  /** The request is sent once for each row. */
  data?: DataRow[]
}

/** One call of an operation, which is named by `ref` ("GET /pets") or by `method` and `path`. */
export interface ScenarioStep {
  /** Given by the application, never by a model. */
  id?: string
  ref?: string
  method?: string
  path?: string
  name?: string
  skip?: true
  request?: ScenarioRequest
}

/** Requests in their order, each with values that earlier ones have brought. */
export interface ScenarioDefinition {
  name: string
  description?: string
  /** On unless it is false. */
  stopOnFailure?: boolean
  /** At least 2; absent for a single run. */
  iterations?: number
  variables?: Record<string, string>
  /** The whole scenario runs once for each row. */
  data?: DataRow[]
  steps: ScenarioStep[]
}

/** What a plan may hold at most. Lengths count UTF-16 units. */
export const planLimits = {
  steps: 24,
  /** Of a step, and as many assertions. */
  extracts: 12,
  assertions: 12,
  stepRows: 100,
  scenarioRows: 25,
  columns: 50,
  cell: 2000,
  script: 32_768,
  iterations: 25,
} as const

/** The step's operation as "METHOD /path"; empty where it names none. */
export function stepRef({ method, path, ref = '' }: ScenarioStep): string {
  if (method && path) return `${method.toUpperCase()} ${path}`
  const text = ref.trim()
  const blank = text.indexOf(' ')
  return blank > 0 ? `${text.slice(0, blank).toUpperCase()} ${text.slice(blank + 1).trim()}` : text
}
