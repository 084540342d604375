// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { useState } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Parameter } from '../../openapi/document'
import { i18nReady } from '../../platform/texts-ready'
import type { ParameterValues } from '../model/saved-debug-request'
import type { VariableTextEditorProps } from '../variable-text/variable-text-editor'
import { HttpRequest } from './http-request'

vi.mock('../variable-text/variable-text-editor', () => ({
  VariableTextEditor: ({ value, ariaLabel, onChange }: VariableTextEditorProps) => (
    <input aria-label={ariaLabel} value={value} onChange={({ target }) => onChange?.(target.value)} />
  ),
}))
Element.prototype.scrollIntoView = () => {}
beforeEach(() => i18nReady)
afterEach(cleanup)

let shown: { parameters: readonly Parameter[]; values: ParameterValues }
function Request(first: typeof shown) {
  const [parameters, setParameters] = useState(first.parameters)
  const [values, setValues] = useState(first.values)
  shown = { parameters, values }
  return (
    <HttpRequest
      url="https://a.test/pets/{id}"
      {...shown}
      onParametersChange={setParameters}
      onValuesChange={setValues}
    />
  )
}

test('each tab changes its own parameters, and leaves those of the others alone', async () => {
  const user = userEvent.setup()
  const parameters = [
    { name: 'id', in: 'path', required: true },
    { name: 'page', in: 'query' },
    { name: 'X-Trace', in: 'header' },
    { name: 'theme', in: 'cookie' },
  ]
  render(<Request parameters={parameters} values={{}} />)
  const type = (label: string, value: string) =>
    fireEvent.change(screen.getByRole('textbox', { name: label }), { target: { value } })
  const sent = () =>
    shown.parameters.map(({ name, in: place }) => {
      const value = shown.values[JSON.stringify([place, name])]?.value
      return `${place} ${name}${value ? ` ${value}` : ''}`
    })

  type('Path: id', '7')
  type('Value for page', '2')
  type('Name', 'sort')
  await user.click(screen.getByRole('tab', { name: /Headers/ }))
  type('Value for X-Trace', 'on')
  type('Name', 'X-Tenant')
  type('Value for X-Tenant', 'acme')
  type('Name for X-Trace', 'X-Span')
  await user.click(screen.getByRole('tab', { name: /Cookie/ }))
  type('Value for theme', 'dark')
  expect(sent().toSorted()).toEqual([
    'cookie theme dark',
    'header X-Span on',
    'header X-Tenant acme',
    'path id 7',
    'query page 2',
    'query sort',
  ])
  // A value goes where its parameter goes.
  await user.click(screen.getByRole('tab', { name: /Params/ }))
  await user.click(screen.getByRole('button', { name: 'Configure id' }))
  await user.click(await screen.findByRole('tab', { name: 'Parameter' }))
  await user.selectOptions(screen.getByLabelText('Location'), 'query')
  expect(sent()).toContain('query id 7')
  await user.keyboard('{Escape}')
  // What was typed is there again on the way back.
  await user.click(screen.getByRole('tab', { name: /Params/ }))
  expect(screen.getByRole<HTMLInputElement>('textbox', { name: 'Value for page' }).value).toBe('2')
})
