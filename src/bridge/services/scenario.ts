import type { Answer, Opaque } from '../answers'
import { type Ask, operationsOver, runsLong, same } from '../invoker'
import type { Line } from '../line'

export interface ScenarioRequests {
  'scenario:run': (ask: { jobId: string; scenario: unknown; spec: unknown; config: Opaque }) => Answer<{
    report: unknown
  }>
  /** Without an id every run stops. */
  'scenario:cancel': (ask: { jobId?: string }) => Answer
}

export interface ScenarioEvents {
  'scenario:event': { jobId: string; event: unknown }
}

export function scenarioApi(line: Line) {
  const { invoker, subscriber } = operationsOver<ScenarioRequests, ScenarioEvents>(line, {
    'scenario:run': runsLong,
  })
  return {
    run: invoker('scenario:run', same<Ask<ScenarioRequests, 'scenario:run'>>),
    cancel: invoker('scenario:cancel', (jobId?: string) => ({ jobId })),
    onEvent: subscriber('scenario:event'),
  }
}
