// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { fingerprint } from '../base/fingerprint'
import { isRunning } from '../chat/conversation/conversation-state'
import { openChatHistory } from '../chat/history/chat-history'
import { deleteChatSession, ensureChatSession, storeChatSession } from '../chat/history/chat-sessions'
import { useConversationStore } from '../chat/history/conversation-store'
import type { ChatCard } from '../chat/model/cards'
import type { ChatSession } from '../chat/model/chat-session'
import { stepBetween } from '../chat/model/document-revisions'
import { withFiles } from '../chat/model/sent-files'
import { keptRecords } from '../documents/records/kept-records'
import { useDocumentStore } from '../documents/use-document-store'
import { rememberSecrets, secretsOfPage } from '../platform/secrets-of-page'
import { openConversation } from './live-conversation'

const text = 'openapi: 3.2.0\npaths: {/pets: {get: {summary: List}}}\n'
const shop = { id: 'shop', name: 'Shop', value: text, path: null, hash: null, dirty: false, closed: false }
const asked = { id: 'm1', role: 'user' as const, content: 'Add pets', timestamp: 1 }

let id = ''
beforeEach(() => {
  useDocumentStore.setState({ documents: [shop], activeId: 'shop' })
  id = useConversationStore.getState().create('shop')
})
afterEach(() => vi.restoreAllMocks())

const open = async (conversationId = id) => {
  const conversation = openConversation('shop', conversationId)
  await vi.waitFor(() => expect(conversation.store.getState().history).not.toBe('reading'))
  return conversation
}
const said = (session: Pick<ChatSession, 'messages'> | null) =>
  session?.messages.map(({ content }) => content)

test('a greeting alone is not stored; what is said is, with the state of the document', async () => {
  const { store, append } = await open()
  expect(store.getState().messages).toMatchObject([{ role: 'assistant', cards: [{ type: 'capability' }] }])
  expect(await ensureChatSession(id)).toBeNull()

  append('Done')
  expect(await ensureChatSession(id)).toMatchObject({
    messages: [{}, { content: 'Done' }],
    specVersion: 0,
    specFingerprint: fingerprint(text),
  })
})

test('a stored conversation comes back with its task and the changes that it has made', async () => {
  const revision = { revisionId: 'r1', version: 3, timestamp: 1, kind: 'apply' as const, cardId: 'card 7' }
  const step = stepBetween(
    { text: '', fingerprint: fingerprint('') },
    { text, fingerprint: fingerprint(text) },
  )
  storeChatSession(id, {
    messages: [asked],
    memory: { summary: '', turns: [] },
    workingTask: { id: 't1', type: 'api-design', mode: 'guided', intent: 'Add pets' },
    specVersion: 3,
    specFingerprint: fingerprint('another text'),
    revisions: [{ ...revision, step }],
  })
  const before = await ensureChatSession(id)
  const { store, revision: states } = await open()
  const { messages, workingTask, appliedDiffs } = store.getState()
  expect({ messages, workingTask }).toMatchObject({
    messages: [asked],
    workingTask: { id: 't1' },
  })
  expect(states.specRevision).toEqual({ version: 4, fingerprint: fingerprint(text) })
  expect(appliedDiffs.get('card 7')).toMatchObject({ base: '', result: text })
  expect(await ensureChatSession(id)).toBe(before)
})

test('a password that was said stays one after a restart', async () => {
  const password = 'violet harbour'
  rememberSecrets([password])
  const { say } = await open()
  say(`Why is ${password} refused?`)
  await vi.waitFor(async () =>
    expect((await ensureChatSession(id))?.messages.at(-1)).toMatchObject({ secrets: [password] }),
  )

  const env = { name: 'deploy/.env', kind: 'text', text: 'DEPLOY=vG5kTz8qWn3Hb6Lc' } as const
  const stored = [
    { ...asked, secrets: ['ochre meadow'] },
    { ...asked, id: 'm2', ...withFiles('Is it right?', [env]) },
  ]
  const earlier = useConversationStore.getState().create('shop')
  storeChatSession(earlier, { messages: stored, memory: { summary: '', turns: [] } } as never)
  await open(earlier)
  expect([...(await secretsOfPage())]).toEqual(
    expect.arrayContaining([password, 'ochre meadow', 'vG5kTz8qWn3Hb6Lc']),
  )
})

test('what is said while the stored conversation can not be read comes after it, once it can', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { read, write } = openChatHistory()
  const damaged = { messages: [], memory: { turns: [] } }
  const stored = {
    updatedAt: 1,
    messages: [asked],
    memory: { summary: '', turns: [{ role: 'user', content: 'a' }] },
  }
  await write({ [id]: damaged as never }, [])
  const { store, append } = openConversation('shop', id)
  await vi.waitFor(() => expect(store.getState().history).toBe('unreadable'))
  append('Meanwhile')
  await vi.advanceTimersByTimeAsync(1000)
  expect(await read(id)).toEqual(damaged)

  await write({ [id]: stored as never }, [])
  await vi.advanceTimersByTimeAsync(6000)
  await vi.waitFor(() => expect(said(store.getState())).toEqual(['Add pets', 'Meanwhile']))
  await vi.waitFor(async () => expect(said((await read(id)) as never)).toEqual(['Add pets', 'Meanwhile']))
  vi.useRealTimers()
})

test('one request runs at a time, goes on while others are shown, and can be stopped', async () => {
  const { store, run, stop, append, replaceCard } = await open()
  const working = (title: string): ChatCard => ({ type: 'tool-trace', cardId: 'card 1', title, steps: [] })
  const signals: AbortSignal[] = []
  let finish = () => {}
  const request = run('request', async (signal) => {
    signals.push(signal)
    append('Working', [working('half')])
    await new Promise<void>((done) => {
      finish = done
    })
    replaceCard('card 1', working('whole'))
  })
  await run('request', async () => append('Another'))

  // More conversations than the window remembers once nothing goes on in them.
  for (let count = 0; count < 12; count++) await open(useConversationStore.getState().create('shop'))
  expect(openConversation('shop', id).store).toBe(store)
  expect(isRunning(store.getState(), 'request')).toBe(true)
  stop()
  expect(signals.map(({ aborted }) => aborted)).toEqual([true])
  finish()
  await request
  expect(isRunning(store.getState())).toBe(false)
  expect((await ensureChatSession(id))?.messages.at(-1)).toMatchObject({
    content: 'Working',
    cards: [{ title: 'whole' }],
  })
})

test('who writes while the first proposal gets its document writes on there, and finds the proposal', async () => {
  useDocumentStore.setState({ documents: [], activeId: null })
  const from = openConversation('', '')
  await vi.waitFor(() => expect(from.store.getState().history).toBe('read'))
  from.draft.setState({ text: 'n' })
  from.say('Add pets')
  const ops = [{ op: 'add' as const, path: ['paths', '/pets'], value: {} }]
  const affects = { paths: ['/pets'], resources: [] }
  from.append('', [{ type: 'patch', cardId: 'pets', summary: 'Pets', affects, ops, status: 'pending' }])
  const { read } = keptRecords
  let answer = () => {}
  const slow = new Promise<void>((done) => {
    answer = done
  })
  vi.spyOn(keptRecords, 'read').mockImplementation((...asked) => slow.then(() => read(...asked)))
  const pending = { ops, base: '', baseVersion: 0, baseFingerprint: '', baseRevisionId: null }
  from.store.setState({ pendingPatches: new Map([['pets', pending]]) })

  const documentId = await vi.waitFor(() => useDocumentStore.getState().activeId ?? expect.fail())
  const { store, draft } = openConversation(documentId, documentId)
  expect(draft.getState().text).toBe('n')
  draft.setState({ text: 'no' })
  answer()
  await vi.waitFor(() => expect(said(from.store.getState())).not.toContain('Add pets'))
  expect(draft.getState().text).toBe('no')
  expect([...store.getState().pendingPatches.keys()]).toEqual(['pets'])
  expect(said(await ensureChatSession(documentId))).toContain('Add pets')
})

test('a removed conversation ends with its work, and nothing of it comes back', async () => {
  const { run, append } = await open()
  append('Hello')
  let signal: AbortSignal | undefined
  void run('request', async (given) => {
    signal = given
    await new Promise(() => {})
  })
  useConversationStore.getState().remove('shop', id)
  expect(signal?.aborted).toBe(true)
  append('Too late')
  expect(await ensureChatSession(id)).toBeNull()

  const next = await open(useConversationStore.getState().create('shop'))
  next.append('Again')
  next.clear()
  expect(next.store.getState().messages).toMatchObject([{ greetingKey: 'workspace.welcomeReady' }])
  expect(await ensureChatSession(next.id)).toBeNull()
  deleteChatSession(next.id)
})

test('open questions and proposals wait for their answer over a restart, as long as the document is the same', async () => {
  const patch = (cardId: string, made: string): ChatCard => ({
    type: 'patch',
    cardId,
    summary: 'Name it',
    status: 'pending',
    ops: [{ op: 'add', path: ['info'], value: { title: 'Pets', version: '1' } }],
    affects: { paths: [], resources: [] },
    baseSpecFingerprint: fingerprint(made),
  })
  const question: ChatCard = { type: 'question', cardId: 'question', question: 'Why?', options: [] }
  const cards = [patch('fits', text), patch('late', ''), question]
  storeChatSession(id, {
    messages: [asked, { id: 'm2', role: 'assistant', content: '', timestamp: 2, cards }],
    memory: { summary: '', turns: [] },
    specVersion: 3,
    specFingerprint: fingerprint(text),
  })
  const { store, applyPatch } = await open()
  expect([...store.getState().questions.keys()]).toEqual(['question'])
  applyPatch('late')
  expect(store.getState().patchErrors.get('late')).toContain('from an earlier turn')
  applyPatch('fits')
  expect(useDocumentStore.getState().documents[0]!.value).toContain('title: Pets')
})

test('a test that ran comes back, though nobody has said a word', async () => {
  const messages = [{ id: 'm1', role: 'assistant' as const, content: 'Passed', timestamp: 1 }]
  const session = { memory: { summary: '', turns: [] }, specVersion: 0, specFingerprint: fingerprint(text) }
  const restored = async (type: string) => {
    const conversationId = useConversationStore.getState().create('shop')
    const cards = [{ type, cardId: type }] as ChatCard[]
    storeChatSession(conversationId, { ...session, messages: messages.map((each) => ({ ...each, cards })) })
    return said((await open(conversationId)).store.getState())
  }
  expect(await restored('scenario-report')).toEqual(['Passed'])
  expect(await restored('capability')).toEqual([''])
})
