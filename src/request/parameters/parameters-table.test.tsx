// @vitest-environment jsdom
import { fireEvent, render, screen } from '@testing-library/react'
import { useState } from 'react'
import { expect, test, vi } from 'vitest'
import type { Parameter } from '../../openapi/document'
import { i18nReady } from '../../platform/texts-ready'
import type { VariableTextEditorProps } from '../variable-text/variable-text-editor'
import { ParametersTable } from './parameters-table'

vi.mock('../variable-text/variable-text-editor', () => ({
  VariableTextEditor: ({ value, ariaLabel, onChange }: VariableTextEditorProps) => (
    <input aria-label={ariaLabel} value={value} onChange={({ target }) => onChange?.(target.value)} />
  ),
}))

test('where parameters are designed, the value that is typed is their one example', async () => {
  await i18nReady
  let parameters: Parameter[] = [
    { name: 'page', in: 'query', examples: { first: { value: 1 } } },
    { name: 'sort', in: 'query', examples: { up: { value: 'asc' } } },
  ]
  const sort = parameters[1]
  function Design() {
    const [shown, setShown] = useState(parameters)
    parameters = shown
    return <ParametersTable mode="design" parameters={shown} onChange={setShown} />
  }
  render(<Design />)
  const page = screen.getByLabelText<HTMLInputElement>('Value for page')
  expect(page.value).toBe('1')
  fireEvent.change(page, { target: { value: '2' } })
  expect(page.value).toBe('2')
  expect(parameters).toEqual([{ name: 'page', in: 'query', example: '2' }, sort])
})
