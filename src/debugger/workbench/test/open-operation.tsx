/*
 * Mounts one operation of a small document in the debugger, with plain form fields for editors and
 * mocks for the host. Importing it installs the mocks and registers the hooks that prepare and
 * clean up each test. A test calls `open`, acts through helpers such as `press` and `type`, and
 * plays the host: `ask` and `discover` answer calls, while `event` sends a message to the listener
 * that the page has registered. They share `host`, which isn't reset between tests.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { MemoryRouter } from 'react-router'
import { afterEach, beforeEach, vi } from 'vitest'
import type { SessionEvent } from '../../../bridge/services/session'
import { documentRecords } from '../../../documents/records/document-records'
import { useDocumentStore } from '../../../documents/use-document-store'
import type { CodeEditorProps } from '../../../editor'
import type { Operation } from '../../../openapi/document'
import { i18nReady } from '../../../platform/texts-ready'
import type { VariableTextEditorProps } from '../../../request/variable-text/variable-text-editor'
import { liveSession } from '../../session/session-registry'
import { sessionKeyOf } from '../../session/session-target'
import { DebugOperationView } from '../debug-operation-view'

/**
 * Vitest moves `vi.mock` above the imports, so its factories can use `Editor` only if it is
 * hoisted along with them.
 */
const { Editor } = vi.hoisted(() => ({
  // Read-only text becomes a `pre`, which is found by its text; an editable one becomes a
  // `textarea`, which is found by its label.
  Editor: ({ value, ariaLabel, readOnly, onChange }: CodeEditorProps) =>
    readOnly ? (
      <pre>{value}</pre>
    ) : (
      <textarea aria-label={ariaLabel} value={value} onChange={({ target }) => onChange?.(target.value)} />
    ),
}))
// The editor is imported by two paths, and each has to be mocked, or the real one would load
// through the other.
vi.mock('../../../editor', () => ({ LazyCodeEditor: Editor }))
vi.mock('../../../editor/lazy-code-editor', () => ({ LazyCodeEditor: Editor }))
vi.mock('../../../request/variable-text/variable-text-editor', () => ({
  VariableTextEditor: ({ value, ariaLabel, className, onChange, onBlur }: VariableTextEditorProps) => (
    <input
      className={className}
      aria-label={ariaLabel}
      value={value}
      onChange={({ target }) => onChange?.(target.value)}
      onBlur={onBlur}
    />
  ),
}))
Element.prototype.scrollIntoView = () => {}
Element.prototype.scrollTo = () => {}
// Without layout every element measures 0, which leaves no room for anything that fits itself to
// its container. Here each one is 900 wide and 600 high.
vi.spyOn(Element.prototype, 'clientHeight', 'get').mockReturnValue(600)
vi.spyOn(Element.prototype, 'clientWidth', 'get').mockReturnValue(900)

/** Whom the page asks, with what it is told. */
export const host = { sessionId: '', tell: (_: SessionEvent) => {}, discovery: {} }
/**
 * Remembers the id of the latest session, so that `event` can address it; a call without an id
 * keeps the one before. A test that replaces this implementation has to set `host.sessionId`
 * itself before it sends events.
 */
export const ask = vi.fn(async (options: { sessionId: string }): Promise<object> => {
  host.sessionId = options.sessionId ?? host.sessionId
  return { success: true, sessionId: host.sessionId, events: [] }
})
/**
 * `host.discovery` is read when the call comes, so a test sets it before the page asks.
 */
export const discover = vi.fn(async (_?: object) => ({ success: true, discovery: host.discovery }))
export const selectProto = vi.fn(async (_directory: boolean, _title: string): Promise<object> => ({}))
let seq = 0
/**
 * `act` lets React render what the event changes before the test goes on. `more` is spread last
 * and may replace any field, even `sessionId` or `seq`. Until the page has registered its
 * listener, the event goes nowhere.
 */
export const event = (more: Partial<SessionEvent>) =>
  act(async () => host.tell({ sessionId: host.sessionId, seq: ++seq, at: 1, direction: 'in', ...more }))
/**
 * `success` says that the exchange worked, not that the status is a good one: `answer(404, '')` is
 * a success too.
 */
export const answer = (status: number, body: string, headers = {}) => ({
  success: true,
  result: { response: { status, statusText: '', headers, body, durationMs: 1 } },
})

beforeEach(async () => {
  // Elements are found by their visible texts, such as "More actions", so these must be there
  // before anything renders.
  await i18nReady
  await documentRecords.fill('d')
  vi.stubGlobal('protocolApi', { send: ask, discover, selectProto, getReady: async () => {} })
  // All five calls go to `ask`, as does `protocolApi.send`, so its record of calls mixes them.
  const calls = Object.fromEntries(['open', 'send', 'finish', 'close', 'getState'].map((name) => [name, ask]))
  vi.stubGlobal('sessionApi', {
    ...calls,
    // Only the listener registered last is told of events, and unsubscribing leaves it in place.
    onEvent(listener: typeof host.tell) {
      host.tell = listener
      return () => {}
    },
  })
})
afterEach(cleanup)

export const user = userEvent.setup()
export const press = (name: string | RegExp) => user.click(screen.getByRole('button', { name }))
/**
 * Sets the whole value in one change. `user.type` would read `{` and `[` as the start of special
 * keys, and both are common in JSON.
 */
export const type = (label: string | RegExp, value: string) =>
  fireEvent.change(screen.getByLabelText(label), { target: { value } })
export const openTab = (name: string | RegExp) => user.click(screen.getByRole('tab', { name }))
export const choose = async (item: string) => {
  await press('More actions')
  await user.click(await screen.findByRole('menuitem', { name: item }))
}

/**
 * Each path stands for a protocol, a kind of body or a security scheme: `open('/live', 'get')`
 * shows a WebSocket with two messages, `open('/door', 'get')` asks for basic credentials. `/pets`
 * and `/cats` name the same scheme.
 */
const value = `openapi: 3.1.0
servers: [{url: 'https://a.test'}]
paths:
  /live: {get: {x-websocket: {url: 'ws://a.test/live', messages: [{id: hello, name: Hello, body: hi}, {id: bye, name: Bye, body: bye}]}}}
  /tools: {post: {x-mcp: {endpoint: 'https://a.test/mcp'}}}
  /program: {post: {x-mcp: {endpoint: 'https://a.test/mcp'}}}
  /graphql: {post: {x-protocol: graphql}}
  /say: {post: {x-grpc: {url: 'http://a.test', service: shop.Pets, method: List}}}
  /ask: {post: {x-a2a: {endpoint: 'https://a.test/agent', version: '1.0', method: SendMessage}}}
  /add: {post: {operationId: addPet, requestBody: {content: {application/json: {example: {name: Rex}}, application/xml: {example: <pet/>}}}}}
  /pets: {get: {summary: List, security: [{token: []}]}}
  /cats: {get: {security: [{token: []}]}}
  /door: {get: {security: [{login: []}]}}
  /bank: {get: {security: [{consent: []}]}}
  /photo: {put: {security: [{card: []}], requestBody: {content: {image/png: {}}}}}
  /news: {get: {x-protocol: sse}}
components:
  securitySchemes:
    token: {type: http, scheme: bearer}
    login: {type: http, scheme: basic}
    consent: {type: oauth2, flows: {clientCredentials: {tokenUrl: 'https://a.test/token', scopes: {}}}}
    card: {type: mutualTLS}
`
export const saved = vi.fn(async (_: Operation) => true)

/** An operation of a document in the debugger, as its user sees it. Answers what is known of the request. */
export function open(path: string, method: string) {
  const document = { id: 'd', name: 'Shop', value, path: null, hash: null, dirty: false, closed: false }
  useDocumentStore.setState({ documents: [document], activeId: 'd', ready: true })
  const target = { documentId: 'd', path, method }
  render(
    <MemoryRouter>
      <DebugOperationView target={target} onEdit={() => {}} onSave={saved} onPromoteScratch={() => {}} />
    </MemoryRouter>,
  )
  // Looked up after rendering, because it is the view that opens the session; both must use the
  // same target.
  return liveSession(sessionKeyOf(target))!.store
}
