// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'
import { createConversation } from '../../chat/conversation/conversation'
import type { ToolConfirmCard } from '../../chat/model/cards'
import { cardsOf } from '../../chat/model/change-cards'
import { openEnvironmentEvent } from '../../documents/environment/open-environment-dialog'
import { useDocumentStore } from '../../documents/use-document-store'
import type { ConversationTools } from '../turn/conversation-tools'
import { type ButtonParts, createButtonActions } from './button-actions'
import { confirmTool, forgetUndos, undoTool } from './confirm-tool'
import { doMessageAction } from './message-actions'

// Holds the tool's reply back by hand, so that the second click falls into the time when the first
// is still under way.
test('a tool runs once for a double click, and is asked about anew where it would do something else by now', async () => {
  const conversation = createConversation({ id: 'a', documentId: '', onRestored: async () => {} })
  // The history is read asynchronously, so the card is appended only after that has finished.
  await vi.waitFor(() => expect(conversation.store.getState().history).toBe('read'))
  const asked: ToolConfirmCard = {
    ...{ type: 'tool-confirm', cardId: 'card', confirmId: 'one', tool: 'rename', status: 'awaiting' },
    ...{ title: 'Rename the document', detail: 'Shop → Store' },
  }
  conversation.append('', [asked])
  // Reads the card from the store each time, because its status changes there and not in `asked`.
  const card = () => cardsOf(conversation.store.getState().messages, 'tool-confirm')[0]!
  // Replaced by the resolver of the promise as soon as `resolveConfirmation` is called; calling it
  // earlier would settle nothing.
  let answer = (_: object) => {}
  const tools = {
    resolveConfirmation: vi.fn(() => new Promise((done) => (answer = done))),
    drainTrace: () => {},
  }
  const ask = vi.fn()
  const approve = () => confirmTool(conversation, tools as unknown as ConversationTools, card(), true, ask)

  // Both calls start before either is awaited, so the second has to notice by itself that the
  // first is running.
  const clicks = [approve(), approve()]
  expect(tools.resolveConfirmation).toHaveBeenCalledTimes(1)
  // The document was renamed in the meantime, so the tool returns a new question instead of a
  // result, and the card must wait again with the new detail.
  answer({ status: 'changed', question: { title: asked.title, detail: 'Bank → Store' } })
  await Promise.all(clicks)
  expect(card()).toMatchObject({ status: 'awaiting', detail: 'Bank → Store', isAskedAnew: true })
  // The second half of a slow double click is no answer to that.
  await approve()
  expect(tools.resolveConfirmation).toHaveBeenCalledTimes(1)
  // The model must not go on while the card still awaits an answer.
  expect(ask).not.toHaveBeenCalled()
})

// Follows two cards from approval through a failed undo to a successful one.
test('the model goes on when nothing waits, and an undo is offered as long as somebody knows how', async () => {
  const conversation = createConversation({ id: 'c', documentId: '', onRestored: async () => {} })
  await vi.waitFor(() => expect(conversation.store.getState().history).toBe('read'))
  const waiting = ['first', 'second'].map(
    (id): ToolConfirmCard => ({
      ...{ type: 'tool-confirm', cardId: id, confirmId: id, tool: 'rename', status: 'awaiting' },
      ...{ title: 'Rename the document', detail: id },
    }),
  )
  conversation.append('', waiting)
  const cards = () => cardsOf(conversation.store.getState().messages, 'tool-confirm')
  // `takeBack` rejects once and afterwards returns undefined, so the first undo fails and the next
  // succeeds. Only the card 'first' can still be taken back.
  const tools = {
    resolveConfirmation: async () => ({ status: 'applied', found: true, canUndo: true }),
    drainTrace: () => {},
    takeBack: vi.fn().mockRejectedValueOnce(new Error('Changed since.')),
    canTakeBack: (id: string) => id === 'first',
  } as unknown as ConversationTools
  const ask = vi.fn()
  for (const [index, card] of waiting.entries()) {
    await confirmTool(conversation, tools, card, true, ask)
    // The index doubles as the expected count: after the first card 0 calls, since the second
    // still waits, and after the second card 1.
    expect(ask).toHaveBeenCalledTimes(index)
  }

  const undo = () => undoTool(conversation, tools, cards()[0]!)
  await undo()
  // A failed undo leaves the card applied and still offers the undo, with the reason beside it.
  expect(cards()[0]).toMatchObject({ status: 'applied', canUndo: true, error: 'Changed since.' })
  forgetUndos(conversation, tools)
  // Both cards were applied with an undo, but the second loses the offer because `canTakeBack`
  // denies its id.
  expect(cards().map(({ canUndo }) => canUndo)).toEqual([true, undefined])
  await undo()
  // `toEqual` ignores keys that are undefined but no others, so this also proves that the error
  // and the undo offer are gone.
  expect(cards()[0]).toEqual({ ...waiting[0], status: 'denied', isTakenBack: true })
})

// Presses buttons against stubs that log their calls, then compares the whole log, so order and
// arguments count as well.
test('each button does what it says with the plan, the operation or the names that it is about', async () => {
  // Two plain HTTP operations and one marked with `x-grpc`, which the documentation request has to
  // leave out.
  const value = JSON.stringify({
    paths: {
      '/pets': { get: {} },
      '/cats': { get: {} },
      '/say': { post: { 'x-grpc': { service: 'Shop' } } },
    },
  })
  const shop = { id: 'shop', name: 'Shop', value, path: null, hash: null, dirty: false, closed: false }
  // Puts the document straight into the store, where the conversation's `documentId` 'shop' can
  // find it.
  useDocumentStore.setState({ documents: [shop], activeId: 'shop', ready: true })
  const done: unknown[][] = []
  const note =
    (name: string) =>
    (...given: unknown[]) =>
      done.push([name, ...given])
  const steps = ['GET /pets', 'GET /cats'].map((ref) => ({ ref }))
  // Only these methods exist on the stub; calling another one throws.
  const scenarios = {
    latestPlanCardId: () => 'newest',
    planOf: () => ({ name: 'Shop', steps }),
    ...Object.fromEntries(
      ['run', 'planSingle', 'planScenario', 'restorePlan'].map((name) => [name, note(name)]),
    ),
  }
  const parts = { scenarios, stage: {}, sendPrepared: note('send') } as unknown as ButtonParts
  const conversation = createConversation({ id: 'b', documentId: 'shop', onRestored: async () => {} })
  const press = createButtonActions(conversation, parts)
  const flow = ['GET /cats', 'GET /pets']
  press({ label: 'Test', action: 'test.single', refs: ['get /cats'] })
  press({ label: 'Test', action: 'test.single', refs: ['POST /say'] })
  press({ label: 'Run', action: 'scenario.run', refs: flow })
  press({ label: 'Plan', action: 'scenario.plan', goal: 'Buy a cat' })
  // 'constructor' is a name that every plain object inherits, so a careless lookup by name would
  // find something to call. The log below has no entry for it.
  for (const action of ['run-plan:old', 'run-anyway:old', 'restore-plan:old', 'constructor:old']) {
    doMessageAction(action, parts)
  }
  expect(done).toEqual([
    ['run', 'newest'],
    ['planSingle', 'POST /say'],
    ['planScenario', expect.stringContaining('GET /cats -> GET /pets'), flow],
    ['planScenario', 'Buy a cat'],
    ['run', 'old'],
    ['run', 'old', true],
    ['restorePlan', 'old'],
  ])
  // To try that again is no work for a model.
  conversation.store.setState({ lastRequest: 'A shop' })
  // The stub lacks `exportReport`, so the call throws and the error comes from the handler's
  // `catch`. The earlier `lastRequest` must be emptied with it.
  press({ label: 'Report', action: 'report.download' })
  expect(conversation.store.getState()).toMatchObject({ error: expect.stringMatching(/./), lastRequest: '' })
  const missing: unknown[] = []
  window.addEventListener(openEnvironmentEvent, (event) => missing.push((event as CustomEvent).detail))
  // The part after the colon is a list: "id, token" has to arrive as two names without the space.
  doMessageAction('open-environment:id, token', parts)
  expect(missing).toEqual([{ missing: ['id', 'token'] }])

  // What is no HTTP is documented elsewhere.
  press({ label: 'Write the docs', action: 'docs.generate' })
  // This handler reads the document before it sends, so its entry appears in the log only later.
  await vi.waitFor(() => expect(done.at(-1)).toEqual(['send', expect.any(String), 'Write the docs']))
  // The request ends with the list of exceptions, so the match at the end shows that `POST /say`
  // closes it, and the next check that HTTP operations are not listed.
  expect(done.at(-1)![1]).toMatch(/POST \/say\.$/)
  expect(done.at(-1)![1]).not.toContain('GET /pets')
})
