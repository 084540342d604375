import type { OpenApiDocument } from '../../openapi/document'
import type { AuthConfig } from '../../request/model/auth/auth-config'
import type { CredentialHome } from '../../request/model/credentials/credential-home'
import type { ScenarioDefinition } from '../../scenario/model/plan/scenario-plan'
import type { RunConfig } from '../../scenario/model/run/run-config'
import type { ScenarioEvent, ScenarioReport } from '../../scenario/model/run/scenario-report'
import type { Answer } from '../answers'
import { type Ask, operationsOver, runsLong, same } from '../invoker'
import type { Line } from '../line'

export interface ScenarioRequests {
  /** Answers with a report whatever became of the run; its events come before. */
  'scenario:run': (ask: {
    jobId: string
    scenario: ScenarioDefinition
    spec: OpenApiDocument
    config: RunConfig
    /** As whom each step goes out; null for one that signs in by itself, or not at all. */
    signIns?: readonly (AuthConfig | null)[]
    /** Whose credentials these are. */
    home?: CredentialHome
  }) => Answer<{ report: ScenarioReport }>
  /** Those of a run that goes on, after a token was renewed. */
  'scenario:sign-in': (ask: { jobId: string; signIns: readonly (AuthConfig | null)[] }) => Answer
  /** Without an id every run stops. One that nobody knows has ended already. */
  'scenario:cancel': (ask: { jobId?: string }) => Answer
}

export interface ScenarioEvents {
  /** Every window hears of every run. */
  'scenario:event': { jobId: string; event: ScenarioEvent }
}

export function scenarioApi(line: Line) {
  const { invoker, subscriber } = operationsOver<ScenarioRequests, ScenarioEvents>(line, {
    'scenario:run': runsLong,
  })
  return {
    run: invoker('scenario:run', same<Ask<ScenarioRequests, 'scenario:run'>>),
    signIn: invoker('scenario:sign-in', same<Ask<ScenarioRequests, 'scenario:sign-in'>>),
    cancel: invoker('scenario:cancel', (jobId?: string) => ({ jobId })),
    onEvent: subscriber('scenario:event'),
  }
}
