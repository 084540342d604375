// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { newId } from '../../base/id'
import { useDocumentStore } from '../../documents/use-document-store'
import { i18nReady } from '../../platform/texts-ready'
import { type Chat, ChatContext } from '../column/chat-context'
import { createConversation } from '../conversation/conversation'
import { useAssistantPreferences } from './assistant-preferences'
import { attachmentKind } from './attachment'
import { Composer } from './composer'
import { clearDraft, openDraft } from './draft'
import { findMention, matchingEndpoints } from './mention'

// The size limit itself still passes, and the count is looked at before anything else. A picture
// is known by its type alone: "a" with image/webp passes whatever its size, while "a.png" without
// a type is judged by its ending and refused.
test.each([
  ['a log of the most bytes', 'a.log', 204_800, '', 0, 'text'],
  ['one byte more', 'a.log', 204_801, '', 0, 'textTooLarge'],
  ['an ending in capitals', 'A.JSON', 1, '', 0, 'text'],
  ['a PDF document', 'a.pdf', 1, 'application/pdf', 0, 'unsupported'],
  ['a picture without a type', 'a.png', 1, '', 0, 'unsupported'],
  ['a picture', 'a', 9_000_000, 'image/webp', 5, 'image'],
  ['a seventh file', 'a.txt', 1, '', 6, 'tooMany'],
])('%s is %s', (_, name, size, type, count, expected) => {
  const kind = attachmentKind({ name, size, type }, count)
  // A refusal is a translation key such as "aiChat.composer.textTooLarge", of which only the last
  // part is compared.
  expect(typeof kind === 'string' ? kind : kind.refusal.split('.').at(-1)).toBe(expected)
})

test('an "@" that begins a word finds operations by method, path or summary, eight at most', () => {
  // The caret stands at the end of the text.
  const at = (text: string) => findMention(text, text.length)
  // The last three find nothing: the "@" stands inside a word, a space has already ended the word,
  // or a second "@" follows within it.
  expect([at('@'), at('see @pet'), at('mail@pet'), at('@pet '), at('@a@b')]).toEqual([
    { start: 0, query: '' },
    { start: 4, query: 'pet' },
    ...[null, null, null],
  ])
  const endpoints = Array.from({ length: 9 }, (_, index) => ({ method: 'get', path: `/${index}` }))
  expect(matchingEndpoints(endpoints, '')).toEqual(endpoints.slice(0, 8))
  const sell = { method: 'delete', path: '/pets/{id}', summary: 'Sell a pet' }
  // The query is compared without regard to case, and the tenth operation is found although an
  // empty query would stop at eight.
  expect(matchingEndpoints([...endpoints, sell], 'SELL')).toEqual([sell])
})

// jsdom doesn't implement this method, so a component that calls it would throw.
Element.prototype.scrollIntoView = () => {}
// Returned, so that Vitest waits for the texts by which the tests find buttons and labels.
beforeEach(() => i18nReady)
afterEach(cleanup)

/**
 * Renders a composer on a real conversation, whose store and draft work as usual, while sending,
 * editing and pausing are only recorded. It returns once the history is read, because a message
 * that is submitted during the reading is held back.
 */
async function open() {
  const conversation = createConversation({ id: newId(), documentId: '', onRestored: async () => {} })
  const actions = { send: vi.fn(), editMessage: vi.fn(), pause: vi.fn() }
  // The mocks come last in the spread and so replace the conversation's own methods.
  const chat = { ...conversation, ...actions } as unknown as Chat
  await act(async () => {
    render(
      <ChatContext value={chat}>
        <Composer onSent={() => {}} />
      </ChatContext>,
    )
    await vi.waitFor(() => expect(conversation.store.getState().history).toBe('read'))
  })
  return { ...chat, ...actions, field: screen.getByRole('textbox') as HTMLTextAreaElement }
}

test('half a message is there again after a restart, and gone once it is given up', () => {
  // Opens the draft anew under the same two keys each time, as a restart would.
  const reopened = () => openDraft('shop', 'first')
  reopened().setState({ text: 'Half a' })
  expect([reopened().getState().text, openDraft('shop', 'second').getState().text]).toEqual(['Half a', ''])
  clearDraft(reopened())
  expect(reopened().getState().text).toBe('')
})

test('what is written before the conversation is read goes out once it is', async () => {
  const { field, send, store } = await open()
  // From here on Enter only notes that a message waits. The text stays in the field until the
  // history is read, and then goes out without another key.
  act(() => store.setState({ history: 'reading' }))
  await userEvent.type(field, 'Hello{Enter}')
  expect([send.mock.calls.length, field.value]).toEqual([0, 'Hello'])
  act(() => store.setState({ history: 'read' }))
  expect(send.mock.calls).toEqual([['Hello', []]])
})

test('Enter sends, but not while an input method composes, and never nothing', async () => {
  const { field, send } = await open()
  // Spaces alone are trimmed to nothing, so there is nothing to send.
  await userEvent.type(field, '  {Enter}')
  await userEvent.clear(field)
  await userEvent.type(field, 'にほん')
  fireEvent.keyDown(field, { key: 'Enter', isComposing: true })
  // Some browsers end a composition with a key that only has this number.
  fireEvent.keyDown(field, { key: 'Enter', keyCode: 229 })
  expect(send).not.toHaveBeenCalled()
  // Shift and Enter add a line break, and the plain Enter at the end sends both lines.
  await userEvent.type(field, '{Shift>}{Enter}{/Shift}!{Enter}')
  expect(send.mock.calls).toEqual([['にほん\n!', []]])
  expect(field.value).toBe('')
})

test('an operation that is chosen after an "@" takes the place of that word alone', async () => {
  const value = 'openapi: 3.2.0\npaths: {/pets: {get: {summary: List}}, /cats: {get: {}}}\n'
  const shop = { id: 'shop', name: 'Shop', path: null, hash: null, dirty: false, closed: false }
  useDocumentStore.setState({ documents: [{ ...shop, value }], activeId: 'shop' })
  const { field } = await open()
  await userEvent.type(field, 'Compare  with v1')
  // The caret stands between the two spaces, right after "Compare ", which is 8 characters long.
  field.setSelectionRange(8, 8)
  // "li" occurs only in the summary "List", so GET /pets is the one match.
  await userEvent.keyboard('@li')
  // The list has to be there first, because the next Enter is to choose from it and not to send.
  await screen.findByRole('option')
  await userEvent.keyboard('{Enter}')
  expect(field.value).toBe('Compare @GET /pets  with v1')
  // What is typed next shows where the caret was left: behind the inserted space, not at the end
  // of the text.
  await userEvent.keyboard('now')
  expect(field.value).toBe('Compare @GET /pets now with v1')
})

test('a message that is taken up again is replaced; the quote goes with what was sent', async () => {
  const { field, draft, store, editMessage, send } = await open()
  const message = { id: 'm1', role: 'user' as const, content: 'Add pets', timestamp: 1 }
  const quote = { kind: 'endpoint' as const, target: 'GET /pets', title: 'GET /pets' }
  // Starting to edit moves the focus into the field and the caret behind the text, so the keys
  // below need no click first.
  act(() => {
    store.setState({ messages: [message], quote })
    draft.setState({ text: message.content, editing: message })
  })
  expect(document.activeElement).toBe(field)
  await userEvent.keyboard(' and dogs{Enter}')
  expect(editMessage.mock.calls).toEqual([['m1', 'Add pets and dogs', []]])
  // Both bars are gone: submitting clears the quote in the store and, with the draft, the message
  // that was being edited.
  expect(screen.queryByText('GET /pets')).toBeNull()
  expect(screen.queryByText('Editing message')).toBeNull()

  // One message now follows the edited one, which is what the note counts.
  const answer = { ...message, id: 'm2', role: 'assistant' as const }
  act(() => {
    store.setState({ messages: [message, answer] })
    draft.setState({ text: 'Add cats', editing: message })
  })
  expect(screen.getByText('Editing message')).toBeTruthy()
  expect(screen.getByText('Sending it removes 1 later message.')).toBeTruthy()
  // Deleted while it is written anew.
  act(() => store.setState({ messages: [] }))
  // The draft still names the edited message, but the list no longer holds it, so the text goes
  // out through send as a new message.
  await userEvent.keyboard('{Enter}')
  expect(send.mock.calls).toEqual([['Add cats', []]])
})

test('a picture is waited for before its message goes, and nothing goes once it is removed', async () => {
  const { field, draft, send } = await open()
  // Replaces all attachments of the draft with one for each given state; without arguments it
  // removes them. The id stays "a" throughout.
  const attach = (...states: { isReading: boolean }[]) =>
    act(() =>
      draft.setState({
        attachments: states.map((state) => ({ id: 'a', name: 'a.png', kind: 'image', text: '', ...state })),
      }),
    )
  attach({ isReading: true })
  await userEvent.type(field, '{Enter}')
  // With the file gone nothing is being read any more, so the composer submits, finds nothing to
  // send and drops the wait. A file that is attached and read afterwards doesn't go by itself.
  attach()
  attach({ isReading: true })
  attach({ isReading: false })
  expect(send).not.toHaveBeenCalled()

  attach({ isReading: true })
  await userEvent.type(field, '{Enter}')
  expect(send).not.toHaveBeenCalled()
  attach({ isReading: false })
  // A message may consist of files alone. The id and the reading state are left out of what is
  // sent.
  expect(send.mock.calls).toEqual([['', [{ name: 'a.png', kind: 'image', text: '' }]]])
})

test('of eight files six are attached, and the reason is said', async () => {
  const { draft } = await open()
  const files = Array.from({ length: 8 }, (_, index) => new File([`${index}`], `${index}.txt`))
  // The visible button has the same label, so the selector picks the hidden input.
  await userEvent.upload(screen.getByLabelText('Add a text file or image', { selector: 'input' }), files)
  // The first six are kept and only the two beyond the limit are refused.
  expect(draft.getState().attachments.map(({ name }) => name)).toHaveLength(6)
  expect(screen.getByRole('alert').textContent).toBe('Up to 6 attachments per message.')
})

test('what is pressed beside the message changes only that: a file, an operation, how it is sent', async () => {
  const value = 'openapi: 3.2.0\npaths: {/pets: {get: {}}, /cats: {get: {}}, /dogs: {get: {}}}\n'
  const shop = { id: 'shop', name: 'Shop', path: null, hash: null, dirty: false, closed: false }
  useDocumentStore.setState({ documents: [{ ...shop, value }], activeId: 'shop' })
  const { field, draft, send, store } = await open()
  const files = ['a', 'b', 'c'].map((name) => new File([name], `${name}.txt`))
  // Two files are pasted and the third is chosen before their reading is awaited. All three have
  // to end up in the order in which they came.
  fireEvent.paste(field, { clipboardData: { files: files.slice(0, 2) } })
  fireEvent.change(screen.getByLabelText('Add a text file or image', { selector: 'input' }), {
    target: { files: files.slice(2) },
  })
  await vi.waitFor(() =>
    expect(draft.getState().attachments.map(({ text }) => text)).toEqual(['a', 'b', 'c']),
  )
  fireEvent.click(screen.getByLabelText('Remove b.txt'))
  fireEvent.change(field, { target: { value: 'Look at ' } })
  fireEvent.click(await screen.findByText('Select endpoint'))
  fireEvent.click(screen.getByText('/cats'))
  // Browsing needs no typed "@": the whole reference is inserted at the caret, with a space behind
  // it.
  expect(field.value).toBe('Look at @GET /cats ')

  const quote = { kind: 'endpoint' as const, target: 'GET /pets', title: 'GET /pets' }
  act(() => store.setState({ quote }))
  fireEvent.click(screen.getByLabelText('Remove quote'))
  expect([store.getState().quote, field.value]).toEqual([null, 'Look at @GET /cats '])
  const message = { id: 'm1', role: 'user' as const, content: 'Add pets', timestamp: 1 }
  // Cancelling an edit clears the whole draft, so the text and the files are set aside here and
  // put back afterwards.
  const { text, attachments } = draft.getState()
  act(() => {
    store.setState({ messages: [message] })
    draft.setState({ text: 'Add pets', editing: message })
  })
  fireEvent.click(screen.getByLabelText('Cancel editing'))
  act(() => draft.setState({ text, attachments }))
  const mode = () => useAssistantPreferences.getState().sendMode
  // The mode lives in a store that all tests of this module share, so the test compares with what
  // it finds and toggles back.
  const before = mode()
  fireEvent.click(screen.getByLabelText('Toggle send mode'))
  expect(mode()).not.toBe(before)
  fireEvent.click(screen.getByLabelText('Toggle send mode'))
  expect(mode()).toBe(before)
  fireEvent.click(screen.getByLabelText('Send message'))
  // The space behind the reference is trimmed, and the removed b.txt doesn't go along.
  expect(send.mock.calls).toMatchObject([['Look at @GET /cats', [{ name: 'a.txt' }, { name: 'c.txt' }]]])
})

test('what is said is written behind what is there, where the browser listens', async () => {
  // The recognition object that the button has started. Through it the test plays the part of the
  // browser.
  let listener: { lang: string; onresult: (event: unknown) => void; onend: () => void } | undefined
  vi.stubGlobal(
    'webkitSpeechRecognition',
    class {
      lang = ''
      onresult = () => {}
      onend = () => {}
      start() {
        // Captured on start, when the component has created the object; the handlers are looked up
        // later, at the call.
        listener = this
      }
      stop() {}
    },
  )
  const { field } = await open()
  await userEvent.type(field, 'Add')
  await userEvent.click(screen.getByRole('button', { name: 'Voice input' }))
  expect(listener?.lang).toBe('en-US')
  // A result is a list of alternatives, hence the nested arrays around the transcript.
  act(() => listener!.onresult({ results: [[{ transcript: 'two pets' }]] }))
  // The composer puts a space between the text that was there and the words that were said.
  expect(field.value).toBe('Add two pets')
  vi.unstubAllGlobals()
})
