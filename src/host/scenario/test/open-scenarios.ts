/*
 * Gives scenario tests a host with the scenario channels, one window, and shortcuts to run a
 * scenario and read what the window heard. `run` builds a small OpenAPI document from operations
 * and asks over the same channel as a real window would. Events gather in the window during the
 * run, and `events` and `story` read them from there.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import type { OpenApiDocument, Operation } from '../../../openapi/document'
import type { ScenarioDefinition } from '../../../scenario/model/plan/scenario-plan'
import type { RunConfig } from '../../../scenario/model/run/run-config'
import type { ScenarioEvent } from '../../../scenario/model/run/scenario-report'
import type { RequestEngine } from '../../protocol/request-engine'
import { hostForTests, windowOf } from '../../test/host-for-tests'
import { serveScenario } from '../serve-scenario'

/** A window that runs scenarios. */
export function openScenarios(engine: RequestEngine) {
  const { host, folder, route } = hostForTests()
  serveScenario(host, engine)
  onTestFinished(() => host.settle())
  const window = windowOf(host)
  const events = (): ScenarioEvent[] => window.heard('scenario:event').map(({ event }) => event)
  return {
    window,
    route,
    events,
    /** "step:finish 1 passed" */
    story: () =>
      events().map(({ type, step, stepIndex = step?.index, status = step?.status }) =>
        [type, stepIndex, status].filter((part) => part !== undefined).join(' '),
      ),
    // Writes into the folder of this test's own host, replacing a policy that an earlier call
    // wrote.
    allowPrograms: (...allowCommands: string[]) =>
      writeFileSync(join(folder, 'stdio-policy.json'), JSON.stringify({ enabled: true, allowCommands })),
    /** Fails where there is no report. */
    async run(
      operations: Record<string, Operation>,
      scenario: Partial<ScenarioDefinition>,
      config: Partial<RunConfig> = {},
    ) {
      // The caller's fields are spread last and win over the defaults: a config of `{ timeout: 50
      // }` ends up with 50, not 60,000. The job id is fixed, so a second run in the same window
      // should wait for the first, or it takes over its entry.
      const answer = await window.ask('scenario:run', {
        jobId: 'J',
        spec: documentOf(operations),
        scenario: { name: 'Checkout', variables: {}, steps: [], ...scenario },
        config: { timeout: 60_000, requester: {}, ...config },
      })
      if (!answer.success) throw new Error(answer.error)
      return answer.report
    },
  }
}

/** @param operations by "POST /login" */
function documentOf(operations: Record<string, Operation>): OpenApiDocument {
  const paths: Record<string, Record<string, Operation>> = {}
  for (const [ref, operation] of Object.entries(operations)) {
    const [method = '', path = ''] = ref.split(' ')
    // Keeps the methods already under this path: "GET /pets" and "POST /pets" end as one path with
    // `get` and `post`.
    paths[path] = { ...paths[path], [method.toLowerCase()]: operation }
  }
  return { openapi: '3.2.0', paths }
}
