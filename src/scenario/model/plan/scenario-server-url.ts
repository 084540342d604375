import type { OpenApiDocument } from '../../../openapi/document'
import type { Protocol } from '../../../openapi/operation-protocol'
import { serversOf } from '../../../openapi/reading/servers'
import { isOwnMachine, originOf } from '../../../request/model/credentials/credential-home'
import { documentOrigins } from '../../../request/model/credentials/document-origins'
import { serverRows } from '../../../request/model/server-rows'
import type { Translate } from '../../../request/model/translate'
import type { ScenarioDefinition, ScenarioStep } from './scenario-plan'

/** Where a run goes; neither member when it needs no server of its own. */
export type ServerUrlChoice = { serverUrl?: string; reason?: string }

/** The URL without slashes at its end; nothing for one that is no absolute web address. */
export function webAddress(url: unknown): string | undefined {
  const text = typeof url === 'string' ? url.trim() : ''
  const isWeb = URL.canParse(text) && /^https?:$/.test(new URL(text).protocol)
  return isWeb ? text.replace(/\/+$/, '') : undefined
}

/** The first server of a document that has an address of its own. */
const documentServerUrl = (document: OpenApiDocument): string | undefined =>
  serverRows(serversOf(document), 'doc-server-')
    .map(({ url }) => webAddress(url))
    .find(Boolean)

/** Whose word a plan is nobody knows, so it leads only to servers of its document, and to this machine. */
function knownAddress(url: unknown, document: OpenApiDocument): string | undefined {
  const address = webAddress(url)
  const origin = address && originOf(address)
  return origin && (isOwnMachine(origin) || documentOrigins(document).includes(origin)) ? address : undefined
}

/** The server of a run: what the user has chosen, else the plan's, else the document's; or why there is none. */
export function resolveScenarioServerUrl(
  document: OpenApiDocument,
  explicitUrl: string,
  plan: ScenarioDefinition,
  resolvedSteps: readonly { endpoint: { protocol: string }; raw: ScenarioStep }[] | undefined,
  t: Translate,
): ServerUrlChoice {
  const serverUrl =
    webAddress(explicitUrl) ?? knownAddress(plan.variables?.baseUrl, document) ?? documentServerUrl(document)
  if (serverUrl) return { serverUrl }
  const needsServer =
    !resolvedSteps ||
    resolvedSteps.some(
      ({ endpoint, raw }) => usesServer.has(endpoint.protocol) && !webAddress(raw.request?.serverUrl),
    )
  return needsServer ? { reason: t('aiChat.scenarioFlow.originNoServerUrl') } : {}
}

/** The others name their address themselves. */
const usesServer: ReadonlySet<string> = new Set<Protocol>(['http', 'sse'])
