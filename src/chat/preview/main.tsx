// The builders' page of the conversation. Run `npm run dev`, or `npx vite` and open /chat-preview.html#cards.
import { useState } from 'react'
import { createRoot } from 'react-dom/client'
import { MemoryRouter } from 'react-router'
import '../../locales/i18n'
import { newId } from '../../base/id'
import { useDocumentStore } from '../../documents/use-document-store'
import { ScenePage } from '../../ui-kit/gallery/scene-page'
import type { Chat } from '../column/chat-context'
import { ChatPane } from '../column/chat-pane'
import { createConversation } from '../conversation/conversation'
import type { ConversationState } from '../conversation/conversation-state'
import type { ChatMessage } from '../model/chat-session'
import { everyCard, long } from './samples'

declare global {
  /** Something that an assistant says, for a test or a measurement. */
  var answer: (content: string) => void
}

const shop = `openapi: 3.2.0
info: {title: Pet shop, version: '1'}
paths:
  /pets: {get: {summary: All pets}, post: {summary: Add a pet}}
  /pets/{petId}: {get: {summary: One pet}, delete: {summary: Sell a pet}}
  /orders: {post: {summary: Order a pet}}
`
const document = {
  id: 'shop',
  name: 'Pet shop',
  value: shop,
  path: null,
  hash: null,
  dirty: false,
  closed: false,
}
useDocumentStore.setState({ documents: [document], activeId: 'shop', ready: true })

const diff = { base: '', result: '', ops: [], summary: '' }
const scenes: Record<string, () => Partial<ConversationState>> = {
  cards: () => ({
    messages: everyCard(),
    appliedDiffs: new Map([['patch-2', diff]]),
    patchErrors: new Map([['patch-1', 'The document has changed since. Ask for this proposal again.']]),
  }),
  long: () => ({ messages: long() }),
  empty: () => ({}),
  working: () => ({
    messages: everyCard().slice(0, 2),
    running: [{ kind: 'request', since: Date.now(), stop() {} }],
    status: () => 'Designing',
    workingTask: { id: 't', type: 'api-edit', mode: 'focused', target: 'POST /orders', intent: '' },
    quote: { kind: 'endpoint', target: 'POST /orders', title: 'POST /orders' },
  }),
  failed: () => ({
    messages: everyCard().slice(0, 2),
    error:
      'The document changed while this proposal was being generated. The proposal was discarded; please send the request again.',
    lastRequest: 'Add orders',
    elapsed: 65,
  }),
}

/** A conversation whose assistant repeats what it hears. */
function openChat(scene: string): Chat {
  const conversation = createConversation({
    id: newId(scene),
    documentId: 'shop',
    onRestored: async () => {},
  })
  const { store, say, append, stop, clear } = conversation
  store.setState(scenes[scene]!())
  const send = (text: string) => {
    say(text, { quote: store.getState().quote })
    void conversation.run('request', async (signal) => {
      await new Promise((done) => {
        setTimeout(done, 1500)
        signal.addEventListener('abort', done)
      })
      if (!signal.aborted) append(text)
    })
  }
  const remove = (id: string) =>
    store.setState(({ messages }) => ({
      messages: messages.filter((message: ChatMessage) => message.id !== id),
    }))
  globalThis.answer = (content) => append(content)
  return {
    ...conversation,
    send,
    sendPrepared: send,
    ask: send,
    pause: stop,
    deleteMessage: remove,
    startOver: () => void clear(),
    editMessage: (_, text) => send(text),
    act: ({ type, action }) => append(`${type}: ${JSON.stringify(action)}`),
    openRef: (ref) => append(`Opens ${ref}`),
    doMessageAction: (id) => append(`Does ${id}`),
  }
}

function Scene({ name }: { name: string }) {
  const [chat] = useState(() => openChat(name))
  return <ChatPane chat={chat} headerLeading={<strong>Pet shop</strong>} />
}

function Preview() {
  const [scene, setScene] = useState(() => location.hash.slice(1) || 'cards')
  return (
    <ScenePage scenes={Object.keys(scenes)} scene={scene} onSceneChange={setScene}>
      <Scene key={scene} name={scene} />
    </ScenePage>
  )
}

createRoot(window.document.getElementById('root')!).render(
  <MemoryRouter>
    <Preview />
  </MemoryRouter>,
)
