// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { useState } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { CodeEditorProps } from '../../editor'
import '../../locales/i18n'
import type { MessageGroup } from '../model/message-group'
import { MessageBodies } from './message-bodies'

/** Each editor comes when the test says so. */
let arrive = () => {}
// Vitest moves this call above the imports, so MessageBodies gets the plain textarea. The factory
// touches arrive just inside functions that run later, when the variable is set.
vi.mock('../../editor', () => ({
  LazyCodeEditor({ onMount, value, onChange }: CodeEditorProps) {
    // A new function at each render, so React calls it again and arrive leads to the onMount drawn
    // last. The null that comes when the field goes is passed over.
    const mount = (field: HTMLTextAreaElement | null) => {
      // The textarea itself is handed over as the editor, which is enough for focus().
      if (field) arrive = () => onMount?.(field as never)
    }
    return (
      <textarea
        aria-label="text"
        ref={mount}
        value={value}
        onChange={({ target }) => onChange?.(target.value)}
      />
    )
  },
}))

// jsdom does not have this method, and a component that calls it would throw.
beforeEach(() => {
  Element.prototype.scrollIntoView = () => {}
})
// Otherwise what one test has rendered could be found by the queries of the next.
afterEach(cleanup)

/**
 * Plays the parent, since MessageBodies keeps neither the messages nor the selection.
 */
function Messages() {
  const [messages, setMessages] = useState<MessageGroup[]>([])
  const [selected, select] = useState('')
  return <MessageBodies {...{ messages, selected }} onSelect={select} onChange={setMessages} />
}

test('whoever has named a message goes on with its text, unless he names the next before its editor is there', async () => {
  render(<Messages />)
  const user = userEvent.setup()
  const focused = () => document.activeElement?.getAttribute('aria-label')
  const add = () => user.click(screen.getByRole('button', { name: 'Add message' }))
  await add()
  await user.keyboard('{Enter}')
  await add()
  // The editor of the first message arrives while the field for the second name has the focus, and
  // must not take it away.
  act(arrive)
  expect(focused()).toBe('Add message')
  // Enter closes the name field, so nothing holds the focus and the arriving editor may have it.
  await user.keyboard('Ping{Enter}')
  act(arrive)
  expect(focused()).toBe('text')
  expect(screen.getByRole('button', { name: 'Ping' })).toBeDefined()
})

test('of several messages the one that is meant is renamed, moved, sent as another type or deleted', async () => {
  let messages = ['One', 'Two', 'Three', 'Four'].map(
    (name): MessageGroup => ({ id: name, name, type: 'text', body: `${name}!`, response: 'Yes' }),
  )
  // Copies its state to the outer variable at each render, so that the test can read the messages
  // as they now are.
  function Four() {
    const [shown, setShown] = useState(messages)
    const [selected, select] = useState('One')
    messages = shown
    return <MessageBodies {...{ messages: shown, selected }} onSelect={select} onChange={setShown} />
  }
  render(<Four />)
  const choose = async (name: string, item: string) => {
    fireEvent.contextMenu(screen.getByText(name))
    fireEvent.click(await screen.findByText(item))
  }
  await choose('Two', 'JSON')
  // The message whose menu it was is the one in view.
  expect(screen.getByLabelText<HTMLInputElement>('text').value).toBe('Two!')
  await choose('Three', 'Rename')
  const field = await screen.findByDisplayValue('Three')
  fireEvent.change(field, { target: { value: 'Third' } })
  fireEvent.keyDown(field, { key: 'Enter' })
  await waitFor(() => expect(screen.getByText('Third')).toBeTruthy())
  // A reply belongs to the words that it answered.
  fireEvent.click(screen.getByText('One'))
  fireEvent.change(screen.getByLabelText('text'), { target: { value: '1!' } })
  // Two has another type and Three another name, yet both keep their reply; it is a new text that
  // drops it.
  expect(messages.map(({ response }) => response)).toEqual([undefined, 'Yes', 'Yes', 'Yes'])
  // Takes the last match in the document, should the word also stand elsewhere. Waiting until the
  // title is gone keeps the next step from meeting a dialog that is still closing.
  const confirm = async (name: string) => {
    await choose('Two', 'Delete')
    await screen.findByText('Delete message?')
    fireEvent.click(screen.getAllByText(name).at(-1)!)
    await waitFor(() => expect(screen.queryByText('Delete message?')).toBeNull())
  }
  // Cancelled first: all four messages must still be there before Two is really deleted.
  await confirm('Cancel')
  expect(messages.map(({ name, type, body }) => [name, type, body])).toEqual([
    ['One', 'text', '1!'],
    ['Two', 'json', 'Two!'],
    ['Third', 'text', 'Three!'],
    ['Four', 'text', 'Four!'],
  ])
  await confirm('Delete')
  // One, Third and Four are left, and the key moves Four from place 2 to place 1.
  fireEvent.keyDown(screen.getByLabelText('Drag to reorder Four'), { key: 'ArrowUp' })
  await waitFor(() => expect(messages.map(({ name }) => name)).toEqual(['One', 'Four', 'Third']))
})

test('the first message is asked for in its place, and one that nobody wants after all is none', async () => {
  render(<Messages />)
  const user = userEvent.setup()
  const press = async (name: string) => user.click(await screen.findByRole('button', { name }))
  await press('Add a message')
  // Escape drops the typed name and adds nothing, so the empty state and its button are there for
  // the next press.
  await user.keyboard('Hello{Escape}')
  expect(screen.queryByRole('textbox', { name: 'Add message' })).toBeNull()
  await press('Add a message')
  await user.keyboard('Hello{Enter}')
  // Opened and closed once without a choice, to show that the menu comes back at the second press.
  await press('Message actions for Hello')
  await user.keyboard('{Escape}')
  await waitFor(() => expect(screen.queryByRole('menu')).toBeNull())
  await press('Message actions for Hello')
  await user.click(await screen.findByRole('menuitem', { name: 'JSON' }))
  // The type is part of the row's text but not of its accessible name, which is still just
  // "Hello".
  expect(screen.getByRole('button', { name: 'Hello' }).textContent).toContain('JSON')
})
