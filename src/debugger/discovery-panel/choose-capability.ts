import { recordOf } from '../../base/record'
import { tryJson } from '../../base/try-json'
import type { McpCapability } from '../../request/model/discovery-result'
import type { DebugSessionStore } from '../session/debug-session-store'

interface Typed {
  /** By what they ask for. */
  bodies: Map<string, string>
  /** The body before the last choice, and the one that came of it. */
  last?: { before: string; after: string }
}

/** What was typed for the capabilities of a server, as long as the request is open. */
const typed = new WeakMap<DebugSessionStore, Typed>()

/** The request that uses the capability: as it was typed for it before, else with its arguments yet to be filled in. */
export function chooseCapability(store: DebugSessionStore, capability: McpCapability): void {
  const { body: before, setBody } = store.getState()
  const empty = requestFor(capability)
  if (askedFor(before) === askedFor(empty)) return
  const known = typed.get(store) ?? { bodies: new Map() }
  known.bodies.set(askedFor(before), before)
  const after = known.bodies.get(askedFor(empty)) ?? empty
  typed.set(store, { ...known, last: { before, after } })
  setBody(after)
}

/** Takes the last choice back. False where the request was edited since. */
export function takeChoiceBack(store: DebugSessionStore): boolean {
  const { last, ...known } = typed.get(store) ?? { bodies: new Map() }
  if (!last || store.getState().body !== last.after) return false
  typed.set(store, known)
  store.getState().setBody(last.before)
  return true
}

function askedFor(body: string): string {
  const { method, params } = recordOf(tryJson(body))
  const { name, uri } = recordOf(params)
  return JSON.stringify([method, name, uri])
}

function requestFor({ kind, name, uri, uriTemplate }: McpCapability): string {
  const method = { tool: 'tools/call', prompt: 'prompts/get', resource: 'resources/read' }[kind]
  const params = kind === 'resource' ? { uri: uri || uriTemplate } : { name, arguments: {} }
  return JSON.stringify({ method, params }, null, 2)
}
