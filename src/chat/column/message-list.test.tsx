// @vitest-environment jsdom
import { act, cleanup, render, screen, within } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, expect, test, vi } from 'vitest'
import { newId } from '../../base/id'
import { i18nReady } from '../../platform/texts-ready'
import type { DataField } from '../../scenario/model/cards/data-form-card'
import { createConversation } from '../conversation/conversation'
import type { ChatCard } from '../model/cards'
import type { ChatMessage } from '../model/chat-session'
import { onContinue, onRegenerate } from '../model/own-requests'
import { type Chat, ChatContext } from './chat-context'
import { groupMessages } from './message-groups'
import { MessageList } from './message-list'
import { ProgressLine } from './progress-line'

// Unmounts what a test has rendered, so that the next one doesn't find its buttons.
afterEach(cleanup)

/**
 * Each message gets an id of its own, since ids serve as keys and as the argument of
 * `deleteMessage`.
 */
const message = (role: ChatMessage['role'], content = '', more: Partial<ChatMessage> = {}): ChatMessage => ({
  id: newId(),
  role,
  content,
  timestamp: 1,
  ...more,
})

/**
 * Renders the list and the progress line over a real conversation store, but with mocks for all
 * that would reach the assistant. A test can thus change the state through `store` and see which
 * action a click calls.
 */
async function show(...messages: ChatMessage[]) {
  // The tests look for English labels, which are there only once the texts are loaded.
  await i18nReady
  const conversation = createConversation({ id: newId(), documentId: '', onRestored: async () => {} })
  // The history counts as read; while it is being read, the cards would be disabled.
  conversation.store.setState({ messages, history: 'read' })
  const actions = {
    openRef: vi.fn(),
    doMessageAction: vi.fn(),
    act: vi.fn(),
    deleteMessage: vi.fn(),
    ask: vi.fn(),
    pause: vi.fn(),
    sendPrepared: vi.fn(),
  }
  // The mocks come last so that they replace any real action of the same name.
  const chat = { ...conversation, ...actions } as unknown as Chat
  // The async form also waits for updates that the first render sets off.
  await act(async () => {
    render(
      <ChatContext value={chat}>
        <MessageList toEndRef={null} />
        <ProgressLine />
      </ChatContext>,
    )
  })
  // The values are the same as in `chat`; the second spread only gives the mocks back the types
  // that the cast has hidden.
  return { ...chat, ...actions }
}

test('what one side says without a break is one group; the system speaks alone', () => {
  const roles = ['user', 'user', 'assistant', 'system', 'system', 'assistant'] as const
  const groups = groupMessages(roles.map((role) => message(role)))
  // The system's two messages stay apart, and they also part the assistant's messages, which don't
  // join across them.
  expect(groups.map(({ role, messages }) => `${role} ${messages.length}`)).toEqual([
    ...['user 2', 'assistant 1', 'system 1', 'system 1', 'assistant 1'],
  ])
})

test('operations in a text can be opened, and its other words stay as they are', async () => {
  // The text mixes a method in small letters, an invented one in capitals, a word that merely
  // stands before a path, and paths followed by a comma, a full-width stop and a full stop. None
  // of these marks may end up in a button.
  const text = 'See get /pets/{id}, then FOO /bar。\nGo /home is no method. POST /orders.'
  const { openRef } = await show(message('assistant', text))
  const buttons = screen.getAllByTitle('Preview this endpoint')
  expect(buttons.map(({ textContent }) => textContent)).toEqual([
    ...['GET /pets/{id}', 'FOO /bar', 'POST /orders'],
  ])
  await userEvent.click(buttons[0]!)
  expect(openRef).toHaveBeenCalledWith('GET /pets/{id}')
  // Apart from the capitals of the method, the text around the buttons is unchanged, line break
  // included.
  expect(buttons[0]!.parentElement!.textContent).toBe(text.replace('get', 'GET'))
})

test('what a plan asks for waits where it was typed until it is sent, and secrets only as long as they are seen', async () => {
  const fields: DataField[] = [
    { name: 'city', label: 'City', kind: 'text', required: true },
    { name: 'key', label: 'Key', kind: 'secret', required: true },
  ]
  // All three renders below use this same card with the same id, as if one conversation were left
  // and opened again.
  const cards: ChatCard[] = [{ type: 'data-form', cardId: newId(), fields }]
  await show(message('assistant', '', { cards }))
  await userEvent.type(await screen.findByLabelText('City'), 'Ghent')
  await userEvent.type(screen.getByLabelText('Key'), 'hunter2')
  // Unmounts the form halfway, before anything is sent.
  cleanup()

  const { act: sent } = await show(message('assistant', '', { cards }))
  const value = (label: string) => screen.getByLabelText<HTMLInputElement>(label).value
  // The city has outlived the unmounting, the secret has not.
  expect([value('City'), value('Key')]).toEqual(['Ghent', ''])
  await userEvent.type(screen.getByLabelText('Key'), 'hunter3')
  await userEvent.click(screen.getByRole('button', { name: 'Save test data' }))
  expect(sent).toHaveBeenCalledWith(expect.objectContaining({ action: { city: 'Ghent', key: 'hunter3' } }))
  cleanup()

  await show(message('assistant', '', { cards }))
  // Sending has cleared what was kept, so the same card starts empty again.
  expect(value('City')).toBe('')
})

test('an answered question shows what was chosen, commas and all', async () => {
  // One label contains a comma. Split at commas, the answer below would give "No; Yes" and "now",
  // and neither is an option.
  const options = ['Yes, now', 'Later', 'No'].map((label) => ({ label, value: label }))
  const question: ChatCard = { type: 'question', cardId: 'q', question: 'When?', options, multiSelect: true }
  await show(message('assistant', '', { cards: [{ ...question, answered: true, answer: 'No; Yes, now' }] }))
  const chosen = await screen.findAllByRole('button', { pressed: true })
  // The buttons come in the order of the options, not in that of the answer.
  expect(chosen.map(({ textContent }) => textContent)).toEqual(['Yes, now', 'No'])
})

test('a card asks for what its user chose; a damaged or unknown one takes nothing else along', async () => {
  // Keeps the errors that the damaged card causes out of the test's output.
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const options = ['a', 'b', 'c'].map((value) => ({ value, label: value.toUpperCase() }))
  const question = { type: 'question', cardId: 'q', question: 'Which?', options, multiSelect: true }
  // The first card lacks most of its fields. The second has a type that every plain object
  // inherits as a property, so a lookup that didn't check for own properties would find something
  // to draw.
  const cards = [{ type: 'patch', summary: 'Half a card' }, { type: 'constructor' }, question] as ChatCard[]
  const { act: asked, store } = await show(message('assistant', 'Hello', { cards }))
  // The second click on A takes the first one back. What remains is C and B, in the order of the
  // clicks, which is also how the action lists them.
  for (const name of ['C', 'A', 'B', 'A']) await userEvent.click(await screen.findByRole('button', { name }))
  await userEvent.click(screen.getByRole('button', { name: 'Confirm' }))
  expect(asked.mock.calls).toEqual([[{ type: 'question', card: question, action: ['c', 'b'] }]])
  // The text of the message stands although a card beside it has failed.
  expect(screen.getByText('Hello')).toBeTruthy()

  // Nothing can be asked of an assistant that is busy.
  act(() => store.setState({ running: [{ kind: 'request', since: 1, stop() {} }] }))
  expect(screen.getByRole<HTMLButtonElement>('button', { name: 'Confirm' }).disabled).toBe(true)
})

test('a question goes with all that was said since only after a second word', async () => {
  const said = [message('user', 'Add pets'), message('assistant', 'Done'), message('user', 'Thanks')]
  const { deleteMessage } = await show(...said)
  // One pointer, which stays where it has clicked.
  const user = userEvent.setup()
  // Opens the menu of the message at this index and chooses to delete it.
  const remove = async (index: number) => {
    await user.click(screen.getAllByRole('button', { name: 'More actions' })[index]!)
    await user.click(await screen.findByRole('menuitem', { name: 'Delete' }))
  }
  // The mocked `deleteMessage` removes nothing, so the indexes stay valid for the second call.
  // This last question has nothing after it and goes at the first word.
  await remove(2)
  expect(deleteMessage.mock.calls).toEqual([[said[2]!.id]])
  await remove(0)
  // Still the one call from before: the menu now waits for its second word, under another label.
  expect(deleteMessage).toHaveBeenCalledTimes(1)
  await user.click(await screen.findByRole('menuitem', { name: 'Delete it with all that follows' }))
  expect(deleteMessage).toHaveBeenLastCalledWith(said[0]!.id)
})

test('what is corrected or tried again is what its user has pointed at', async () => {
  const { draft, store, ask } = await show(
    message('user', 'One'),
    message('assistant', 'Two'),
    message('user', 'Three'),
  )
  // A quote is set beforehand to show that editing an old message drops it.
  store.setState({ quote: { kind: 'endpoint', target: 'GET /pets', title: 'GET /pets' } })
  // Both questions have a button of this name, so the search is limited to the first message.
  const first = screen.getByText('One').closest<HTMLElement>('.kr-chat-message')!
  await userEvent.click(within(first).getByRole('button', { name: 'Edit and resend' }))
  expect([draft.getState().text, store.getState().quote]).toEqual(['One', null])
  act(() => store.setState({ error: 'Too busy.', lastRequest: 'Three' }))
  await userEvent.click(screen.getByRole('button', { name: 'Retry' }))
  // Retrying repeats `lastRequest` from the store.
  expect(ask).toHaveBeenCalledExactlyOnceWith('Three')
  // `setup` puts a clipboard into the navigator, which jsdom doesn't have, and the copied text is
  // read back from it. The second copy button belongs to the answer.
  await userEvent.setup().click(screen.getAllByRole('button', { name: 'Copy' })[1]!)
  expect(await navigator.clipboard.readText()).toBe('Two')
})

test('a button behind a text does what stands on it, and a long message opens', async () => {
  // One label begins with the other, so a match by beginning would pick the wrong button.
  const actions = ['Run it', 'Run it anyway'].map((label) => ({ id: `does: ${label}`, label }))
  // 19 characters 200 times make 3800, well over the 1500 from which a user's message is folded.
  const { doMessageAction } = await show(
    message('user', 'Look at this file. '.repeat(200)),
    message('assistant', 'It is stale.', { actions }),
  )
  await userEvent.click(screen.getByRole('button', { name: 'Run it anyway' }))
  expect(doMessageAction).toHaveBeenCalledExactlyOnceWith('does: Run it anyway')
  await userEvent.click(screen.getByRole('button', { name: 'Show more' }))
  expect(screen.queryByRole('button', { name: 'Show more' })).toBeNull()
})

test('the line below a conversation pushes it on in the way that it has stopped', async () => {
  const { store, ask, pause, sendPrepared } = await show(message('user', 'Add pets'))
  const press = (name: string) => userEvent.click(screen.getByRole('button', { name }))
  const said = { status: () => 'On it' }
  // A running request turns the button of the line into "Pause".
  act(() => store.setState({ ...said, running: [{ kind: 'request', since: 1, stop() {} }] }))
  await press('Pause')
  expect(pause).toHaveBeenCalledOnce()
  // Nothing runs any more, but a plan still has an operation left, so the line offers to continue.
  act(() => store.setState({ running: [], plan: [{ method: 'post', path: '/pets' }] }))
  await press('Continue')
  expect(ask).toHaveBeenLastCalledWith(onContinue)
  // `setState` merges, so the plan from the step before is still there. The failed patch takes
  // precedence over it.
  act(() => store.setState({ error: 'No such path.', patchErrors: new Map([['card', 'No such path.']]) }))
  await press('Regenerate')
  expect(sendPrepared).toHaveBeenCalledWith(onRegenerate)
  // The one call is that of "Continue"; regenerating goes through `sendPrepared` alone.
  expect(ask).toHaveBeenCalledOnce()
})
