// @vitest-environment jsdom
import { EditorView } from '@codemirror/view'
import { act, fireEvent, render, screen } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { i18nReady } from '../../platform/texts-ready'
import { VariableTextEditor, type VariableTextEditorProps } from './variable-text-editor'

test('a field tells its present owner what is typed and sent, and shows what that has, whoever had it before', async () => {
  await i18nReady
  const owner = (value: string) => ({ value, onChange: vi.fn(), onSubmit: vi.fn(), onBlur: vi.fn() })
  const field = (props: Partial<VariableTextEditorProps> & { value: string }) => (
    <VariableTextEditor ariaLabel="Address" submitOnEnter {...props} />
  )
  const [first, second] = [owner('/pets'), owner('/cats')]
  const { rerender } = render(field({ ...first, value: 'old' }))
  rerender(field(first))
  const box = () => screen.getByRole('textbox', { name: 'Address' })
  expect(box().textContent).toBe('/pets')
  act(() => box().focus())
  const view = EditorView.findFromDOM(box())!
  const type = (insert: string) =>
    act(() => view.dispatch({ changes: { from: view.state.doc.length, insert }, userEvent: 'input.type' }))
  const enter = (repeat = false) => fireEvent.keyDown(box(), { key: 'Enter', repeat })
  type('/7')
  expect(first.onChange.mock.calls).toEqual([['/pets/7']])
  enter()
  // Held down, the key would send the request again after each answer.
  enter(true)
  expect(first.onSubmit.mock.calls).toEqual([['/pets/7']])

  rerender(field(second))
  expect(box().textContent).toBe('/cats')
  type('?page=2')
  enter()
  expect(second.onChange.mock.calls).toEqual([['/cats?page=2']])
  expect(second.onSubmit.mock.calls).toEqual([['/cats?page=2']])
  expect([first.onChange, first.onSubmit].map(({ mock }) => mock.calls.length)).toEqual([1, 1])

  rerender(field({ ...second, readOnly: true }))
  expect(box().getAttribute('contenteditable')).toBe('false')
  rerender(field({ ...second, submitOnEnter: false }))
  enter()
  expect(second.onSubmit).toHaveBeenCalledTimes(1)
})
