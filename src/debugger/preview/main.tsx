// The builders' page: what came back, in every form. Run `npx vite` and open /response-preview.html#stream.
import { type ReactNode, useState } from 'react'
import { createRoot } from 'react-dom/client'
import { newId } from '../../base/id'
import '../../locales/i18n'
import type { RequestState } from '../../request/model/sending/request-state'
import { ScenePage } from '../../ui-kit/gallery/scene-page'
import { HttpOperationView } from '../http/http-operation-view'
import { HttpResponsePane } from '../http/http-response-pane'
import { HttpResponse } from '../response/http-response'
import type { DebugSession } from '../session/debug-session'
import { createDebugSessionStore } from '../session/debug-session-store'
import { mergeStreamEvents } from '../session/model/merge-stream-events'
import type { RunState } from '../session/model/session-state'
import type { StreamEvent } from '../session/model/stream-event'
import { openDebugSession } from '../session/open-debug-session'
import { chat, consoleEntries, conversation, report, responses } from './samples'

/**
 * `var` is needed: it puts the name on the type of `globalThis`, which `let` and `const` do not.
 */
declare global {
  /** Adds an event to the shown stream, as a server would. */
  var arrive: (event: Partial<StreamEvent>) => void
}

/** From then on the oldest make room. */
const mostEvents = 10_000

function Stream({ messages, ...run }: Partial<RunState> & Pick<RunState, 'messages'>) {
  // The initializer runs once per mount, so added events survive later renders.
  const [session] = useState(() => {
    const request = { url: 'https://api.example.com/prices', protocolConfig: { callKind: '' } }
    const store = createDebugSessionStore(request as unknown as RequestState, { ...run, messages })
    const clearMessages = () => store.setState({ messages: [] })
    // Only these three members exist, hence the cast. If the pane comes to use another one, it has
    // to be added here.
    return { store, protocol: 'sse', clearMessages } as DebugSession
  })
  // Set again on each render, so it belongs to the stream rendered last.
  globalThis.arrive = (event) => {
    // The given fields come last and win over the defaults: `arrive({ data: 'x' })` adds an
    // incoming message with a new id and the present time.
    const whole = {
      id: newId(''),
      at: Date.now(),
      direction: 'in',
      kind: 'message',
      data: '',
      ...event,
    } as const
    session.store.setState(({ messages }) => ({ messages: mergeStreamEvents(messages, [whole], mostEvents) }))
  }
  return <HttpResponsePane session={session} />
}

/** All of an open request, as the debugger shows it. */
function Agent() {
  const [session] = useState(() => {
    const operation = { 'x-protocol': 'a2a', 'x-a2a': { endpoint: 'https://agent.example.com/' } }
    const document = { paths: { '/agent': { post: operation } } }
    // The `!` relies on the path and method matching the document built just above; change them
    // together.
    const live = openDebugSession({ documentId: 'preview', path: '/agent', method: 'post' }, document)!
    // A snapshot taken once: `parsed` does not follow later changes of `found`.
    return { ...live, parsed: live.found.getState() } as unknown as DebugSession
  })
  return <HttpOperationView session={session} />
}

/**
 * The keys are the names used in the address after the `#`. A scene written out below replaces a
 * sample of the same name.
 */
const scenes: Record<string, () => ReactNode> = {
  ...Object.fromEntries(
    Object.entries(responses).map(([name, make]) => [name, () => <HttpResponse response={make()} />]),
  ),
  none: () => <HttpResponse />,
  scripts: () => (
    <HttpResponse response={responses.json!()} report={report} consoleEntries={consoleEntries} />
  ),
  failure: () => (
    <HttpResponse
      error={'connect ECONNREFUSED 127.0.0.1:9\nAuthorization: Bearer abc'}
      requestMethod="post"
      requestUrl="http://127.0.0.1:9/pets?token=abc"
    />
  ),
  timeout: () => <HttpResponse error="Request timed out after 30000 ms" errorCode="timeout" />,
  agent: () => <Agent />,
  // Asks for as many events as `arrive` allows, so additions meet the limit at once.
  stream: () => <Stream messages={conversation(mostEvents)} state="Connected" />,
  broken: () => (
    <Stream messages={conversation(40)} state="Timed out" error="Request timed out" errorCode="timeout" />
  ),
  chat: () => <Stream messages={chat()} state="HTTP 200" />,
}

function Preview() {
  // "#stream" gives `stream`; without a hash the page starts with `json`. The hash is read only at
  // the start.
  const [scene, setScene] = useState(() => location.hash.slice(1) || 'json')
  // The key gives each scene its own mount. Without it `Scene` would keep the content made for the
  // first name.
  return (
    <ScenePage scenes={Object.keys(scenes)} scene={scene} onSceneChange={setScene}>
      <Scene key={scene} name={scene} />
    </ScenePage>
  )
}

/** Made once: what a server has sent does not change. */
function Scene({ name }: { name: string }) {
  // An unknown name, as from a mistyped hash, yields undefined instead of an error.
  const [content] = useState(() => scenes[name]?.())
  return content
}

createRoot(document.getElementById('root')!).render(<Preview />)
