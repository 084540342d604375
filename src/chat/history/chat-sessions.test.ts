// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Payload } from '../../bridge/contract'
import { serveConversations } from '../../host/conversations/serve-conversations'
import { hostForTests } from '../../host/test/host-for-tests'
import { persistenceErrorEvent } from '../../platform/persistence-error'
import { type ChatSession, readSession } from '../model/chat-session'
import type { ChatHistory } from './chat-history'
import { openChatHistory } from './chat-history'
import { createChatSessions } from './chat-sessions'

beforeEach(() => localStorage.clear())
afterEach(() => {
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
})

const session = (content = 'Add orders', fields: Partial<ChatSession> = {}): ChatSession => ({
  updatedAt: 1,
  messages: [{ id: 'm1', role: 'user', content, timestamp: 1 }],
  memory: { summary: '', turns: [] },
  ...fields,
})

/** A history whose reads and writes end when the test says so. */
function slowHistory(stored: Record<string, unknown> = {}) {
  const waiting: (() => void)[] = []
  const turn = () => new Promise<void>((resolve) => waiting.push(resolve))
  const history = {
    titles: async () => ({}),
    read: vi.fn(async (id: string) => turn().then(() => stored[id])),
    write: vi.fn<ChatHistory['write']>(turn),
  }
  // Calling the `undefined` of an empty list throws, and `waitFor` then tries again, so `next` may
  // be called before the read or write it ends has begun.
  return { history, next: () => vi.waitFor(() => waiting.shift()!()) }
}

/** The window's way to a real host. */
function hostApi() {
  const { host, ask } = hostForTests()
  serveConversations(host)
  return {
    titles: () => ask('chat-sessions:titles'),
    readSession: (id: string) => ask('chat-sessions:read-session', { id }),
    patch: (changes: Payload<'chat-sessions:patch'>) => ask('chat-sessions:patch', changes),
  }
}

// With `undefined` for an api `openChatHistory` falls back to the browser's records; otherwise it
// goes through the handlers of a host. Both have to keep the same promises.
test.each([
  ['a browser tab', () => undefined],
  ['the desktop', hostApi],
])('in %s a conversation comes back in the next window', async (_, api) => {
  vi.stubGlobal('chatSessionsApi', api())
  const first = createChatSessions(openChatHistory())
  expect(await first.ensureChatSession('shop')).toBeNull()
  first.storeChatSession('shop', session())
  first.storeChatSession('gone', session())
  await first.flushChatSessions()
  // Deleted only after a flush: the history holds the conversation by then, so the second flush
  // has a real record to remove.
  first.deleteChatSession('gone')
  await first.flushChatSessions()

  const second = createChatSessions(openChatHistory())
  expect(second.getCachedChatSession('shop')).toBeNull()
  expect(await second.ensureChatSession('shop')).toMatchObject({ messages: session().messages })
  expect(second.getCachedChatSession('shop')).not.toBeNull()
  expect(await second.ensureChatSession('gone')).toBeNull()
  expect(await openChatHistory().titles()).toEqual({ shop: 'Add orders' })
})

test('an unreadable conversation is reported and stays as it is, beside others that are written', async () => {
  const onFailure = vi.fn()
  window.addEventListener(persistenceErrorEvent, onFailure)
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const damaged = { messages: [], memory: { turns: [] } }
  await openChatHistory().write({ damaged: damaged as never }, [])

  const sessions = createChatSessions(openChatHistory())
  await expect(sessions.ensureChatSession('damaged')).rejects.toThrow(
    'Invalid chat history; original data was preserved.',
  )
  expect(onFailure).toHaveBeenCalledOnce()
  // Only `shop` is pending: a failed read puts nothing into memory or among the changes, so this
  // flush can't touch the damaged record.
  sessions.storeChatSession('shop', session())
  await sessions.flushChatSessions()
  expect(await openChatHistory().read('damaged')).toEqual(damaged)
  // A failed read leaves `reads` again, so the next call asks the history anew and finds the
  // mended record.
  await openChatHistory().write({ damaged: session('Mended') }, [])
  expect(await sessions.ensureChatSession('damaged')).toMatchObject({ messages: [{ content: 'Mended' }] })
  expect(await openChatHistory().read('shop')).toMatchObject({ messages: session().messages })
})

test('two that ask for a conversation share one read, and a late answer replaces nothing', async () => {
  const { history, next } = slowHistory({ shop: session('Old') })
  const sessions = createChatSessions(history)
  // Both calls come before the read has ended, so the second gets the promise the first left in
  // `reads`.
  const asked = [sessions.ensureChatSession('shop'), sessions.ensureChatSession('shop')]
  expect(history.read).toHaveBeenCalledOnce()
  // Takes the promise out of `reads`. When the old record arrives, the read sees that it is no
  // longer the current one and answers from memory, which is null here.
  sessions.deleteChatSession('shop')
  await next()
  expect(await Promise.all(asked)).toEqual([null, null])
})

test('a change made while another is written goes out with the next flush', async () => {
  const { history, next } = slowHistory()
  const sessions = createChatSessions(history)
  sessions.storeChatSession('shop', session('First'))
  const flushed = sessions.flushChatSessions()
  await expect.poll(() => history.write).toHaveBeenCalledOnce()
  // `pending` now holds another object than the one being written; the finished write compares the
  // two and leaves `Second` in place.
  sessions.storeChatSession('shop', session('Second'))
  await next()
  await flushed

  const finished = sessions.finishChatSessions()
  await next()
  await finished
  await sessions.finishChatSessions()
  expect(history.write.mock.calls.map(([{ shop }]) => shop?.messages[0]?.content)).toEqual([
    'First',
    'Second',
  ])
})

test('what a store refuses once is there a little later, and nothing else is written meanwhile', async () => {
  vi.useFakeTimers()
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const write = vi.fn<ChatHistory['write']>(async () => {})
  write.mockRejectedValueOnce(new Error('Busy.'))
  const sessions = createChatSessions({ titles: async () => ({}), read: async () => null, write })
  sessions.storeChatSession('shop', session())
  // The first attempt comes after a pause of 0 ms and fails; the next is due 10,000 ms later, so
  // after 9,000 ms there is still one.
  await vi.advanceTimersByTimeAsync(9000)
  expect(write).toHaveBeenCalledOnce()
  // Covers the retry. After it succeeds no timer is left, so the count stays at two.
  await vi.advanceTimersByTimeAsync(60_000)
  expect(write.mock.calls.map(([upserts]) => Object.keys(upserts))).toEqual([['shop'], ['shop']])
  vi.useRealTimers()
})

test('memory holds the conversations used last and all that are not stored yet', async () => {
  const read = vi.fn<ChatHistory['read']>(async () => session())
  const sessions = createChatSessions({ titles: async () => ({}), read, write: async () => {} })
  sessions.storeChatSession('unsaved', session())
  // With `unsaved` that makes 22 conversations for 20 places. Reading `19` pushes out `0`, reading
  // `20` pushes out `1`; `unsaved` is older than both but is skipped while it is pending.
  for (let index = 0; index < 21; index++) await sessions.ensureChatSession(`${index}`)
  const isHeld = (id: string) => sessions.getCachedChatSession(id) !== null
  expect(['unsaved', '0', '1', '2', '20'].map(isHeld)).toEqual([true, false, false, true, true])

  // 9 Mi characters weigh 18 MiB at two bytes each, beyond the limit of 16 MiB by themselves.
  // Everything goes but the one used last and what is pending.
  const document = 'x'.repeat(9 * 1024 * 1024)
  read.mockResolvedValue(session('Large', { memory: { summary: document, turns: [] } }))
  await sessions.ensureChatSession('large')
  expect(['2', '20', 'unsaved', 'large'].map(isHeld)).toEqual([false, false, true, true])
})

test('documents that an earlier version has stored with each step become the changes between them', async () => {
  const step = (revisionId: string, more: object) => ({
    revisionId,
    version: 1,
    timestamp: 1,
    kind: 'apply',
    ...more,
  })
  // The second step has no `beforeSnapshot`; what it started from is the `snapshot` of the step
  // before it.
  const stored = session('Pets', {
    revisions: [
      step('a', { beforeSnapshot: 'a: 1\n', snapshot: 'a: 2\n' }),
      step('b', { snapshot: 'a: 3\n' }),
    ] as never,
  })
  const { revisions } = readSession(stored)
  expect(revisions).toMatchObject([
    { revisionId: 'a', step: { before: 'a: 1\n', after: 'a: 2\n' } },
    { revisionId: 'b', step: { before: 'a: 2\n', after: 'a: 3\n' } },
  ])
  expect(revisions![0]).not.toHaveProperty('snapshot')

  const write = vi.fn<ChatHistory['write']>(async () => {})
  const sessions = createChatSessions({ titles: async () => ({}), read: async () => stored, write })
  // Reading alone is enough: a record that still holds documents is marked as changed, and the
  // flush writes it in its new form.
  await sessions.ensureChatSession('old')
  await sessions.flushChatSessions()
  expect(write.mock.calls).toEqual([[{ old: expect.objectContaining({ revisions }) }, []]])
})

test('a stored record is cut to what a conversation keeps', () => {
  const many = <Entry>(count: number, entry: (index: number) => Entry) =>
    Array.from({ length: count }, (_, i) => entry(i))
  // The last two are of a kind that is dropped, which leaves `0` to `27`; the newest 25 of these
  // are `3` to `27`. Cutting before dropping would leave only 23.
  const revisions = many(30, (index) => ({
    revisionId: `${index}`,
    version: index,
    timestamp: 1,
    kind: index < 28 ? 'apply' : 'unknown',
  }))
  // One message and one turn too many, so the oldest, `0`, has to go from each. `updatedAt` is
  // missing here and is filled in by `readSession`.
  const stored = {
    messages: many(301, (index) => ({ role: 'user', content: `${index}` })),
    memory: { summary: 's', turns: many(49, (index) => ({ role: 'user', content: `${index}` })) },
    revisions,
    specVersion: '7',
    other: true,
  }
  const read = readSession(stored)
  expect(Object.keys(read).sort()).toEqual(['memory', 'messages', 'revisions', 'updatedAt'])
  expect([read.messages.length, read.messages[0]!.content]).toEqual([300, '1'])
  expect([read.memory.turns.length, read.memory.turns[0]!.content]).toEqual([48, '1'])
  expect(read.revisions!.map(({ revisionId }) => revisionId)).toEqual(many(25, (index) => `${index + 3}`))
})
