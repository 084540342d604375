// @vitest-environment jsdom
import { EditorView } from '@codemirror/view'
import { act, fireEvent, render, screen, waitFor } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { i18nReady } from '../../platform/texts-ready'
import { VariableTextEditor, type VariableTextEditorProps } from './variable-text-editor'

test('a field tells its present owner what is typed and sent, and shows what that has, whoever had it before', async () => {
  await i18nReady
  // Each owner has its own spies, so a call that reaches the wrong one is noticed.
  const owner = (value: string) => ({ value, onChange: vi.fn(), onSubmit: vi.fn(), onBlur: vi.fn() })
  const field = (props: Partial<VariableTextEditorProps> & { value: string }) => (
    <VariableTextEditor ariaLabel="Address" submitOnEnter {...props} />
  )
  const [first, second] = [owner('/pets'), owner('/cats')]
  const { rerender } = render(field({ ...first, value: 'old' }))
  // The value changes while the field is still plain text, before any editor exists.
  rerender(field(first))
  const box = () => screen.getByRole('textbox', { name: 'Address' })
  expect(box().textContent).toBe('/pets')
  // Focus swaps the plain text for the editor. The textbox is then another element, which is why
  // it is queried anew each time.
  act(() => box().focus())
  const view = EditorView.findFromDOM(box())!
  // Goes through the editor's own transactions, marked as typing, and appends at the end.
  const type = (insert: string) =>
    act(() => view.dispatch({ changes: { from: view.state.doc.length, insert }, userEvent: 'input.type' }))
  const enter = (repeat = false) => fireEvent.keyDown(box(), { key: 'Enter', repeat })
  type('/7')
  expect(first.onChange.mock.calls).toEqual([['/pets/7']])
  enter()
  // Held down, the key would send the request again after each answer.
  enter(true)
  expect(first.onSubmit.mock.calls).toEqual([['/pets/7']])

  // The editor stays open while value and callbacks change. The exact call lists below also prove
  // that a value set from outside is not reported as a change.
  rerender(field(second))
  expect(box().textContent).toBe('/cats')
  type('?page=2')
  enter()
  expect(second.onChange.mock.calls).toEqual([['/cats?page=2']])
  expect(second.onSubmit.mock.calls).toEqual([['/cats?page=2']])
  expect([first.onChange, first.onSubmit].map(({ mock }) => mock.calls.length)).toEqual([1, 1])

  rerender(field({ ...second, readOnly: true }))
  expect(box().getAttribute('contenteditable')).toBe('false')
  // Editable again, but Enter no longer submits: the count stays at the one call from before.
  rerender(field({ ...second, submitOnEnter: false }))
  enter()
  expect(second.onSubmit).toHaveBeenCalledTimes(1)
})

test('the card of a variable tells its value, unless that is secret, and goes once somebody types', async () => {
  await i18nReady
  // The card calls this as it appears. Doing nothing is enough, since its text is in the document
  // either way.
  HTMLElement.prototype.showPopover = () => {}
  const variables = [
    { name: 'host', value: 'pets.test' },
    { name: 'token', value: 'sesame', secret: true },
  ]
  const value = '{{host}}/{{token}}'
  render(<VariableTextEditor ariaLabel="Place" value={value} variables={variables} />)
  const card = () => document.querySelector('.kr-variable-card')?.textContent
  const restOn = (name: string) =>
    fireEvent.pointerMove(document.querySelector(`[data-variable-name="${name}"]`)!)
  restOn('host')
  await waitFor(() => expect(card()).toContain('pets.test'))
  restOn('token')
  // Until the delay is over the card still explains the host, so the secret's absence would prove
  // nothing without this wait.
  await waitFor(() => expect(card()).toContain('token'))
  expect(card()).not.toContain('sesame')

  const box = screen.getByRole('textbox', { name: 'Place' })
  act(() => box.focus())
  // The reference is now one that the editor has drawn, not the span from the plain text.
  restOn('host')
  await waitFor(() => expect(card()).toContain('pets.test'))
  const view = EditorView.findFromDOM(screen.getByRole('textbox', { name: 'Place' }))!
  act(() => view.dispatch({ changes: { from: value.length, insert: '/' }, userEvent: 'input.type' }))
  // No waiting here: typing hides the card at once, not through the timer.
  expect(card()).toBeUndefined()
})
