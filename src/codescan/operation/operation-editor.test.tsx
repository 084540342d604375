// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen, waitFor, within } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { useState } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { OpenApiDocument, Operation } from '../../openapi/document'
import { i18nReady } from '../../platform/texts-ready'
import type { VariableTextEditorProps } from '../../request/variable-text/variable-text-editor'
import type { SchemaDesigner } from '../../schema-designer/schema-designer'
import { ScanOperationInspector } from './scan-operation-inspector'

vi.mock('../../schema-designer/schema-designer', () => ({
  SchemaDesigner: ({ onChange }: Parameters<typeof SchemaDesigner>[0]) => (
    <button type="button" onClick={() => onChange({ type: 'string' })}>
      Make it a text
    </button>
  ),
}))
vi.mock('../../request/variable-text/variable-text-editor', () => ({
  VariableTextEditor: ({ value, ariaLabel, onChange }: VariableTextEditorProps) => (
    <input aria-label={ariaLabel} value={value} onChange={({ target }) => onChange?.(target.value)} />
  ),
}))
vi.mock('../../reference/definition/operation-documentation', () => ({ OperationDocumentation: () => null }))

const saved: Operation = {
  summary: 'Change a pet',
  parameters: [
    { name: 'id', in: 'path', required: true, schema: { type: 'string' } },
    { name: 'dry', in: 'query', schema: { type: 'boolean' } },
    { name: 'X-Trace', in: 'header', schema: { type: 'string' } },
  ],
  requestBody: {
    content: { 'application/json': { schema: { type: 'object' } }, 'application/xml': { schema: {} } },
  },
  responses: { 200: { description: 'Changed' }, 404: { description: 'Gone' } },
}
/** Why the next attempt to save fails. */
let problem = ''
let operation = saved
function Inspector() {
  const [put, setPut] = useState(saved)
  operation = put
  return (
    <ScanOperationInspector
      document={{ openapi: '3.1.0', paths: { '/pets/{id}': { put } } } as OpenApiDocument}
      path="/pets/{id}"
      method="put"
      onDirtyChange={() => {}}
      onSave={async (edited) => {
        if (problem) throw new Error(problem)
        setPut(edited)
      }}
    />
  )
}
const user = userEvent.setup()
const press = (name: string | RegExp) => user.click(screen.getByRole('button', { name }))
const summary = () => screen.getByLabelText<HTMLInputElement>('Summary')

beforeEach(async () => {
  await i18nReady
  render(<Inspector />)
})
afterEach(cleanup)

test('whoever edits one part of an operation leaves all others as they are', async () => {
  await press('Edit this endpoint')
  const sections = within(screen.getByRole('navigation', { name: 'Edit this endpoint' }))
  await user.click(sections.getByRole('button', { name: /^Parameters/ }))
  await user.click(screen.getByText('query (1)'))
  fireEvent.change(screen.getByLabelText('Name for dry'), { target: { value: 'dryRun' } })
  await user.click(sections.getByRole('button', { name: /^Request body/ }))
  await user.click(screen.getByRole('option', { name: 'application/xml' }))
  await press('Make it a text')
  await user.click(sections.getByRole('button', { name: /^Responses/ }))
  await press('Add status code')
  // "200" would take the place of the one that is there.
  const add = screen.getAllByRole<HTMLButtonElement>('button', { name: 'Add status code' }).at(-1)!
  const status = screen.getByLabelText('Status code')
  for (const [typed, isRefused] of [
    ['200', true],
    ['20', true],
    ['204', false],
  ] as const) {
    fireEvent.change(status, { target: { value: typed } })
    expect(add.disabled).toBe(isRefused)
  }
  await user.click(add)

  problem = 'This breaks a rule.'
  await press('Save edits for review')
  await screen.findByText(problem)
  expect(operation).toBe(saved)
  problem = ''
  await press('Save edits for review')
  await waitFor(() =>
    expect(operation).toEqual({
      ...saved,
      parameters: expect.toSatisfy(
        (all: { name: string }[]) => `${all.map((one) => one.name).sort()}` === 'X-Trace,dryRun,id',
      ),
      requestBody: {
        content: { ...saved.requestBody!.content, 'application/xml': { schema: { type: 'string' } } },
      },
      responses: { ...saved.responses, 204: { description: '' } },
    }),
  )
})

test('edits that were given up do not come back', async () => {
  await press('Edit this endpoint')
  fireEvent.change(summary(), { target: { value: 'Half a though' } })
  await press('Discard changes')
  await press('Edit this endpoint')
  expect(summary().value).toBe('Change a pet')
})
