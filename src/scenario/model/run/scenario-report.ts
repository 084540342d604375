import type { Verdict } from '../../../openapi/judge/verdict'
import type { ScriptRequest } from '../../../request/model/script-report'

/** Values by name. */
export type Variables = Readonly<Record<string, string>>

/** Where an execution stands among the repetitions: totals, and positions from 0. */
export interface Repetition {
  scenarioIterations?: number
  scenarioIteration?: number
  stepIterations?: number
  stepIteration?: number
}

/** What was compared. */
export interface AssertionEvidence {
  kind: string
  path?: string
  expected?: unknown
  actual?: unknown
}

export interface CheckedAssertion {
  name: string
  passed: boolean
  error?: string
  /** What of it nobody could judge. */
  unchecked?: string
  /** Because the document itself is wrong. */
  isFlawed?: boolean
  evidence?: AssertionEvidence
}

export type ReportHeaders = Record<string, string | string[]>

/** What has left the machine. */
export interface ReportRequest {
  method?: string
  url?: string
  /** Path and query, or what the protocol calls its operation. */
  target?: string
  headers?: ReportHeaders
  body?: unknown
}

export interface ReportResponse {
  /** Of a protocol without such numbers, that which HTTP would have. */
  status: number
  statusText?: string
  contentType?: string
  headers?: ReportHeaders
  /** What `text` holds, where it is JSON. */
  body?: unknown
  text?: string
  /** What came one after the other. */
  events?: unknown[]
}

/** "error": there was no answer. */
export type StepStatus = Verdict | 'error' | 'skipped'

/** Whoever is refused has not got what was wanted. */
export const isFailure = (status: string): boolean => ['failed', 'error', 'refused'].includes(status)

/** One execution of a step. */
export interface ReportStep extends Repetition {
  /** The step's position in the plan. */
  index: number
  ref: string
  name: string
  method?: string
  status: StepStatus
  /** It was never sent. */
  notRun?: true
  notRunReason?: string
  durationMs?: number
  error?: string
  assertions?: CheckedAssertion[]
  request?: ReportRequest
  response?: ReportResponse
  /** What its scripts have sent beside it, or wanted to. */
  scriptRequests?: ScriptRequest[]
  extracted?: Variables
  variablesAfter?: Variables
}

/** The error of a step that a cancelled run did not get to; screens know it by this text. */
export const notStarted = 'Run cancelled.'

export type ReportStatus = 'passed' | 'failed' | 'error' | 'cancelled'

/** Counts executions: a step that is repeated counts each time, one that was not run is among the skipped. */
export interface ReportSummary {
  total: number
  passed: number
  failed: number
  errors: number
  skipped: number
  /** Absent in older reports. */
  refused?: number
  unchecked?: number
  /** In percent. */
  passRate: number
  durationMs: number
}

/** What became of a run. Plain data: it is stored, exported and sent. */
export interface ScenarioReport {
  name: string
  status: ReportStatus
  generatedAt?: string
  summary: ReportSummary
  iterations?: { scenarioCount: number }
  variables: Variables
  steps: ReportStep[]
}

/** What the runner tells while it runs: each execution of a step ends in one "step:finish" or "step:skip". */
export interface ScenarioEvent extends Repetition {
  type: 'scenario:start' | 'step:start' | 'step:finish' | 'step:skip' | 'scenario:finish' | 'scenario:cancel'
  /** The plan's name, with the start. */
  scenario?: string
  /** Of "step:start". */
  stepIndex?: number
  /** Of the end of an execution: the report will say more. */
  step?: Omit<ReportStep, 'request' | 'response' | 'variablesAfter' | keyof Repetition> & {
    response?: Pick<ReportResponse, 'status'>
  }
  /** Of "scenario:finish". */
  status?: ReportStatus
  /** "halted" when a failure has ended the run early. */
  message?: string
}
