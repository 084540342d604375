import { textAsItLeaves } from '../../ai/create-chat-client'
import { clipped } from '../../base/clipped'
import { granted } from '../../bridge/answers'
import { useDatabaseConnectionStore } from '../../datamodel/connections/database-connection-store'
import { useVariablesStore } from '../../documents/variables/variables-store'
import { environmentsFor } from '../../request/model/server-rows'
import {
  type ActiveDocument,
  databaseContextSection,
  devMcpContextSection,
  environmentContextSection,
  mockContextSection,
  serversSection,
} from './runtime-sections'

const longestSection = 1200
const longestBlock = 4000
/** A shorter piece of a section tells nothing. */
const shortestPiece = 80

const header = `LIVE RUNTIME ENVIRONMENT (read-only addresses from the user's workspace, scoped to the ACTIVE DOCUMENT). Reference these exact URLs when an address is needed to test, run a scenario, start a client or connect an MCP or mock consumer, and never invent other hosts or ports. This block is the single source of truth for runtime addresses and overrides everything said earlier in the conversation: an address of a service that is NOT RUNNING, or RUNNING for another document, is stale and must never be repeated.

A mock server is no implementation. It keeps no state and checks no request: each route always answers with the first success response of the document as it is now, with its example or with values made from its schema. What one request creates or changes does not show in the next answer, so a test against a mock may assert the status, that a value "exists", and a value itself only where the document has an example with it.`

/**
 * Everything in the workspace that has an address right now, for the model; undefined where there is nothing. To be
 * asked anew for each request: a server may have stopped since the last.
 */
export async function buildRuntimeContext(
  document: unknown,
  active?: ActiveDocument,
): Promise<string | undefined> {
  const [mocks, mcp] = await Promise.all([
    window.mockApi &&
      orNothing(async () => mockContextSection(granted(await window.mockApi!.list()).mocks ?? [], active)),
    window.devmcpApi &&
      orNothing(async () =>
        devMcpContextSection(granted(await window.devmcpApi!.httpStatus()).status, active),
      ),
  ])
  const variables = useVariablesStore.getState()
  const { status, activeProfile, remoteTables } = useDatabaseConnectionStore.getState()
  const block = joinSections([
    ['Servers declared in the OpenAPI document', serversSection(document)],
    [
      'Configured environment profiles and variables (saved base URLs, not running services; a profile URL is not a mock address)',
      // Another document's mock server knows none of these endpoints.
      environmentContextSection({ ...variables, ...environmentsFor(active?.id ?? '', variables) }),
    ],
    ['Local mock server (current document)', mocks],
    ['Embedded MCP Streamable HTTP (current document)', mcp],
    [
      'Connected database',
      databaseContextSection(status === 'connected' ? activeProfile() : undefined, remoteTables.length),
    ],
  ])
  // An address may hold what is a secret only because a variable says so.
  return block ? textAsItLeaves(`${header}\n\n${block}`) : undefined
}

/** A service that fails takes only its own section with it. */
const orNothing = (read: () => Promise<string>): Promise<string> => read().catch(() => '')

/** The sections that have something to say, as far as there is room. */
export function joinSections(
  sections: readonly (readonly [label: string, body: string | undefined])[],
): string {
  const added: string[] = []
  let left = longestBlock
  for (const [label, body] of sections) {
    if (!body) continue
    const text = `${label}:\n${clipped(body, longestSection)}`
    if (text.length + 2 > left) {
      if (left > shortestPiece) added.push(clipped(text, left))
      break
    }
    added.push(text)
    left -= text.length + 2
  }
  return added.join('\n\n')
}
