// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { CodeEditorProps } from '../../editor'
import { i18nReady } from '../../platform/texts-ready'
import type { StreamEvent } from '../session/model/stream-event'
import { StreamMessageList } from './stream-message-list'

// Puts text and schema into plain markup, so that a test can read from the article which schema
// was handed over.
vi.mock('../../editor', () => ({
  LazyCodeEditor: ({ value, schema }: CodeEditorProps) => <pre>{`${value} ${schema}`}</pre>,
}))
// Without grouped, the plain pair is used: request for what was sent, response for what came in.
vi.mock('../../request/editor-schemas/debug-schema-context', () => ({
  useDebugSchemas: () => ({ request: 'asked', response: 'answered' }),
}))
// jsdom lays nothing out and reports a scroll height of 0, so isAtEnd reckons 0 - 0 - 600 and the
// list counts as being at its end.
vi.spyOn(Element.prototype, 'clientHeight', 'get').mockReturnValue(600)
beforeEach(() => i18nReady)
afterEach(cleanup)

test('an event that is being read stays, also when newer ones have taken its place in the list', async () => {
  const events = ['one', 'two', 'three'].map(
    (data, seq): StreamEvent => ({ id: data, kind: 'text', direction: 'in', at: seq, data }) as StreamEvent,
  )
  const { rerender } = render(<StreamMessageList messages={events.slice(0, 2)} />)
  await userEvent.click(screen.getByRole('button', { name: /one/ }))
  // The first event is now missing from the messages. As forgotten is above 0, the detail falls
  // back to the event it remembers.
  rerender(<StreamMessageList messages={events.slice(1)} forgotten={1} />)
  expect(screen.queryByRole('button', { name: /one/ })).toBeNull()
  expect(screen.getByRole('article').textContent).toContain('one')
})

test('each message is judged by what the document says of its direction', async () => {
  const events = ['in', 'out'].map(
    (direction, at): StreamEvent =>
      ({ id: direction, kind: 'text', direction, at, data: `${direction}!` }) as StreamEvent,
  )
  render(<StreamMessageList messages={events} />)
  const judge = async (name: RegExp) => {
    await userEvent.click(screen.getByRole('button', { name }))
    return screen.getByRole('article').querySelector('pre')!.textContent
  }
  expect(await judge(/in!/)).toBe('in! answered')
  expect(await judge(/out!/)).toBe('out! asked')
})

test('messages are found whatever their letters look like, and go from view when they are cleared', async () => {
  const events = ['Cat', 'Dog'].map(
    (data, at): StreamEvent => ({ id: data, kind: 'text', direction: 'in', at, data }) as StreamEvent,
  )
  const clear = vi.fn()
  const { rerender } = render(<StreamMessageList messages={events} onClear={clear} />)
  await userEvent.type(screen.getByLabelText(/filter/i), 'dOG')
  expect(screen.queryByRole('button', { name: /Cat/ })).toBeNull()
  await userEvent.click(screen.getByRole('button', { name: /Dog/ }))
  await userEvent.click(screen.getByRole('button', { name: 'Clear' }))
  expect(clear).toHaveBeenCalled()
  // The mock clears nothing, so the same array comes back. The list has no reason to follow again,
  // and the selection stays empty.
  rerender(<StreamMessageList messages={events} onClear={clear} />)
  expect(screen.queryByRole('article')).toBeNull()
})

// Four events, the second of which is an 'open' that cannot be selected. At first the newest is
// followed; going up ends that, and the button starts it again.
test('keys lead from message to message, and who reads an older one is not torn away by the next', () => {
  const events = ['one', 'two', 'three', 'four'].map(
    (data, at): StreamEvent =>
      ({ id: data, kind: data === 'two' ? 'open' : 'text', direction: 'in', at, data }) as StreamEvent,
  )
  const { rerender } = render(<StreamMessageList messages={events.slice(0, 3)} />)
  const read = () => screen.getByRole('article').textContent
  // Sent to whatever has the focus, as a real key would be, and reaches the handler of the list by
  // bubbling.
  const press = (key: string) => fireEvent.keyDown(document.activeElement!, { key })
  expect(read()).toContain('three')
  screen.getByRole('button', { name: /three/ }).focus()
  // What only tells of the connection has nothing to read.
  press('ArrowUp')
  expect(read()).toContain('one')
  // Nothing readable lies above the first event, so the selection stays where it is.
  press('ArrowUp')
  expect(read()).toContain('one')
  rerender(<StreamMessageList messages={events} />)
  expect(read()).toContain('one')
  fireEvent.click(screen.getByText('Follow latest'))
  expect(read()).toContain('four')
  // A copy under a new id, since rows and selection are told apart by id. It is chosen without a
  // click because the list follows again.
  rerender(<StreamMessageList messages={[...events, { ...events[3]!, id: 'five', data: 'five' }]} />)
  expect(read()).toContain('five')
})
