import type { OpenApiDocument } from '../../../openapi/document'
import { callContext } from '../../../request/model/sending/operation-call'
import type { ScenarioDefinition, ScenarioStep } from '../plan/scenario-plan'
import type { RunConfig } from './run-config'
import { stepCall } from './step-call'

/**
 * The hosts that a plan tests, as it stands: before an answer or a script has changed a variable. Only scripts could
 * send what a run knows to others; without any there is nothing to watch.
 */
export function knownHosts(
  { steps, variables = {}, data = [] }: ScenarioDefinition,
  document: OpenApiDocument,
  config: RunConfig,
): string[] | undefined {
  if (!steps.some(({ request }) => request?.scripts)) return undefined
  const rows = data.length > 0 ? data : [{}]
  const hosts = rows.flatMap((row) =>
    steps.map((step) =>
      hostOf({ step: addressed(step), document, config, variables: { ...variables, ...row } }),
    ),
  )
  return [...new Set(hosts.filter((host) => host !== undefined))]
}

/** What else a request holds may only come while the plan runs. */
const addressed = ({ request, ...step }: ScenarioStep): ScenarioStep => ({
  ...step,
  request: { serverUrl: request?.serverUrl },
})

function hostOf(order: Parameters<typeof stepCall>[0]): string | undefined {
  try {
    return new URL(callContext(stepCall(order).call, String).context.request.url).host
  } catch {
    // Such a step fails by itself when its turn comes.
    return undefined
  }
}
