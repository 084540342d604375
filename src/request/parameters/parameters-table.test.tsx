// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react'
import { useState } from 'react'
import { afterEach, expect, test, vi } from 'vitest'
import type { Parameter } from '../../openapi/document'
import { i18nReady } from '../../platform/texts-ready'
import type { ParameterValues } from '../model/saved-debug-request'
import type { VariableTextEditorProps } from '../variable-text/variable-text-editor'
import { ParametersTable } from './parameters-table'

// A plain input under the same label replaces the editor, so that fireEvent.change can type into
// it.
vi.mock('../variable-text/variable-text-editor', () => ({
  VariableTextEditor: ({ value, ariaLabel, onChange }: VariableTextEditorProps) => (
    <input aria-label={ariaLabel} value={value} onChange={({ target }) => onChange?.(target.value)} />
  ),
}))

// A fixed 7 makes the generated value predictable and keeps the real generator out of the test.
vi.mock('./generate/make-value', () => ({ makeParameterValue: async () => 7 }))

// Unmounts the table of each test; a second one on the page would make the label lookups
// ambiguous.
afterEach(cleanup)

test('where parameters are designed, the value that is typed is their one example', async () => {
  // Rows are found by their translated labels, so the texts have to be loaded before the first
  // render.
  await i18nReady
  let parameters: Parameter[] = [
    { name: 'page', in: 'query', examples: { first: { value: 1 } } },
    { name: 'sort', in: 'query', examples: { up: { value: 'asc' } } },
  ]
  // Kept to compare with later: an edit of page must leave this parameter as it was.
  const sort = parameters[1]
  function Design() {
    const [shown, setShown] = useState(parameters)
    // Copies the state out on each render, so the assertions read what the table last reported.
    parameters = shown
    return <ParametersTable mode="design" showType parameters={shown} onChange={setShown} />
  }
  render(<Design />)
  const page = screen.getByLabelText<HTMLInputElement>('Value for page')
  expect(page.value).toBe('1')
  fireEvent.change(page, { target: { value: '2' } })
  expect(page.value).toBe('2')
  // Typing removes the examples and leaves a single example, as the text '2' and not a number.
  expect(parameters).toEqual([{ name: 'page', in: 'query', example: '2' }, sort])
  fireEvent.change(screen.getByLabelText('Type for sort'), { target: { value: 'boolean' } })
  // A new type adds a schema and keeps the examples that sort already had.
  expect(parameters).toEqual([
    { name: 'page', in: 'query', example: '2' },
    { ...sort, schema: { type: 'boolean' } },
  ])
})

/** A request with query parameters, as its table leaves them. */
function openQuery(...names: string[]) {
  // The returned object stays the same while its fields are replaced, so tests must read
  // request.parameters anew after each step.
  const request = {
    parameters: names.map((name): Parameter => ({ name, in: 'query' })),
    values: {} as ParameterValues,
  }
  // Plays the owner of the table: it holds parameters and values as state and passes them back in.
  function Request() {
    const [parameters, setParameters] = useState(request.parameters)
    const [values, setValues] = useState(request.values)
    Object.assign(request, { parameters, values })
    return (
      <ParametersTable
        mode="request"
        parameters={parameters}
        values={values}
        onChange={setParameters}
        onValuesChange={setValues}
      />
    )
  }
  render(<Request />)
  return request
}

test('rows are switched, set up, filled and deleted each by itself, or all that are ticked together', async () => {
  const names = ['page', 'sort', 'size', 'lang']
  const request = openQuery(...names)
  const click = (label: string) => fireEvent.click(screen.getByLabelText(label))
  fireEvent.change(screen.getByLabelText('Value for sort'), { target: { value: 'name' } })
  click('Include size')
  // What is left out keeps its value.
  click('Include sort')
  // The second click switches sort on again; only size stays off.
  click('Include sort')
  expect(screen.getByLabelText<HTMLInputElement>('Value for sort').value).toBe('name')
  const isSent = (name: string) => screen.getByLabelText<HTMLInputElement>(`Include ${name}`).checked
  // Rows that nobody has touched count as sent.
  expect(names.map(isSent)).toEqual([true, true, false, true])

  click('Configure size')
  fireEvent.click(await screen.findByRole('tab', { name: 'Parameter' }))
  // Waits until the parameter tab is shown, as this switch exists only there.
  await screen.findByLabelText('Explode')
  // The schema's own leaves with its tab.
  const description = await screen.findByLabelText('Description')
  fireEvent.change(description, { target: { value: 'Of a page' } })
  click('Required')
  fireEvent.change(screen.getByLabelText('Serialization style'), { target: { value: 'form' } })
  click('Explode')
  click('Allow reserved characters')
  fireEvent.change(screen.getByLabelText('Location'), { target: { value: 'path' } })
  // Required was just switched on by hand, and a path would force it anyway.
  expect(request.parameters[2]).toMatchObject({
    in: 'path',
    required: true,
    explode: true,
    allowReserved: true,
  })
  fireEvent.change(screen.getByLabelText('Location'), { target: { value: 'header' } })
  // Leaving the path clears required altogether, even though it had been switched on before.
  expect(request.parameters[2]!.required).toBeUndefined()
  fireEvent.change(screen.getByLabelText('Location'), { target: { value: 'query' } })
  // Moving from header to query changes nothing about required, so this click takes it from
  // undefined to true.
  click('Required')
  const size = {
    name: 'size',
    in: 'query',
    description: 'Of a page',
    required: true,
    style: 'form',
    explode: true,
    allowReserved: true,
  }
  // The neighbours are compared as well, to show that the edits of size reached no other row.
  expect(request.parameters).toEqual([
    { name: 'page', in: 'query' },
    { name: 'sort', in: 'query' },
    size,
    request.parameters[3],
  ])

  // All four are ticked and then size and sort unticked, which leaves page and lang to be deleted.
  click('Select all parameters')
  click('Select size')
  click('Select sort')
  fireEvent.click(screen.getByText('Delete'))
  expect(request.parameters.map(({ name }) => name)).toEqual(['sort', 'size'])
  // The value typed for sort must survive although its row moves from the second place to the
  // first.
  expect(JSON.stringify(request.values)).toContain('name')
})

test('values are made up for the chosen rows, and a row goes to the place that it is moved to', async () => {
  const request = openQuery('page', 'size', 'sort')
  fireEvent.click(screen.getByLabelText('Select size'))
  fireEvent.click(screen.getByText('Generate values'))
  // Exactly one value may appear, because only size is ticked. String lets the number 7 and the
  // text '7' both pass.
  await waitFor(() => expect(Object.values(request.values).map(({ value }) => String(value))).toEqual(['7']))
  expect(screen.getByLabelText<HTMLInputElement>('Value for size').value).toBe('7')

  const names = () => request.parameters.map(({ name }) => name).join(' ')
  const press = (name: string, key: string) =>
    fireEvent.keyDown(screen.getByLabelText(`Drag ${name}`), { key })
  // Page is already first, so this press does nothing; the next one moves it to the second place.
  press('page', 'ArrowUp')
  press('page', 'ArrowDown')
  expect(names()).toBe('size page sort')
  press('page', 'ArrowDown')
  expect(names()).toBe('size sort page')
  // jsdom has no DataTransfer, so this stub offers the methods that a drag may call.
  const dataTransfer = { setData() {}, setDragImage() {} }
  fireEvent.dragStart(screen.getByLabelText('Drag page'), { dataTransfer })
  const first = screen.getByLabelText('Drag size').closest('tr')!
  // Dropped on the first row, page goes in front of size.
  fireEvent.dragOver(first, { dataTransfer, clientY: -1 })
  fireEvent.drop(first, { dataTransfer })
  expect(names()).toBe('page size sort')
  fireEvent.dragStart(screen.getByLabelText('Drag page'), { dataTransfer })
  const second = screen.getByLabelText('Drag sort').closest('tr')!
  // This time page comes from above and lands directly before sort.
  fireEvent.dragOver(second, { dataTransfer })
  fireEvent.drop(second, { dataTransfer })
  expect(names()).toBe('size page sort')
  // The value still belongs to size after all the moves, not to the place where it was made.
  expect(screen.getByLabelText<HTMLInputElement>('Value for size').value).toBe('7')
})
