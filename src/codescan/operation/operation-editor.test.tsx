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

// The designer becomes a single button that reports a text schema. That is enough to see which
// media type a change ends up in. Vitest moves these mocks above the imports, so the inspector
// already gets the replacements.
vi.mock('../../schema-designer/schema-designer', () => ({
  SchemaDesigner: ({ onChange }: Parameters<typeof SchemaDesigner>[0]) => (
    <button type="button" onClick={() => onChange({ type: 'string' })}>
      Make it a text
    </button>
  ),
}))
// A plain input with the same label, so that the tests can find it and change its value in one
// event.
vi.mock('../../request/variable-text/variable-text-editor', () => ({
  VariableTextEditor: ({ value, ariaLabel, onChange }: VariableTextEditorProps) => (
    <input aria-label={ariaLabel} value={value} onChange={({ target }) => onChange?.(target.value)} />
  ),
}))
vi.mock('../../reference/definition/operation-documentation', () => ({ OperationDocumentation: () => null }))

/**
 * Holds several parameters, one of them a reference, two media types and two responses, so that
 * each test can also see whether the neighbours of what it edits survive.
 */
const saved: Operation = {
  summary: 'Change a pet',
  parameters: [
    { name: 'id', in: 'path', required: true, schema: { type: 'string' } },
    { name: 'dry', in: 'query', schema: { type: 'boolean' } },
    { name: 'X-Trace', in: 'header', schema: { type: 'string' } },
    { $ref: '#/components/parameters/Page' },
  ],
  requestBody: {
    content: { 'application/json': { schema: { type: 'object' } }, 'application/xml': { schema: {} } },
  },
  responses: { 200: { description: 'Changed' }, 404: { description: 'Gone' } },
}
/** Why the next attempt to save fails. */
let problem = ''
/**
 * What was saved last, for the tests to compare. It is written on each render of the component
 * below.
 */
let operation = saved
function Inspector() {
  const [put, setPut] = useState(saved)
  // Only a save that succeeds changes this. What is typed into the editor doesn't show here
  // before.
  operation = put
  return (
    <ScanOperationInspector
      document={{ openapi: '3.1.0', paths: { '/pets/{id}': { put } } } as OpenApiDocument}
      path="/pets/{id}"
      method="put"
      onDirtyChange={() => {}}
      onSave={async (edited) => {
        // Thrown before the state is set, so a refused save leaves the operation as it was.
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
  // The tests find the controls by their English texts, which have to be loaded before the first
  // render.
  await i18nReady
  render(<Inspector />)
})
// Each test gets a new inspector that starts from `saved`. `problem` is not reset here, so a test
// that sets it has to clear it itself.
afterEach(cleanup)

test('whoever edits one part of an operation leaves all others as they are', async () => {
  await press('Edit this endpoint')
  // Searched within the navigation only, so that a button elsewhere with a similar name isn't
  // taken.
  const sections = within(screen.getByRole('navigation', { name: 'Edit this endpoint' }))
  await user.click(sections.getByRole('button', { name: /^Parameters/ }))
  await user.click(screen.getByText('query (1)'))
  fireEvent.change(screen.getByLabelText('Name for dry'), { target: { value: 'dryRun' } })
  await user.click(sections.getByRole('button', { name: /^Request body/ }))
  await user.click(screen.getByRole('option', { name: 'application/xml' }))
  await press('Make it a text')
  // It would begin anew.
  await press('Add content type')
  const type = screen.getByRole('combobox', { name: 'Content type' })
  await user.click(type)
  // Differs from the existing type only in case, which must be enough to refuse it.
  fireEvent.change(type, { target: { value: 'Application/JSON' } })
  // The button that opens the form has the same name as the one that submits it. The latter comes
  // last in the document.
  const addType = screen.getAllByRole<HTMLButtonElement>('button', { name: 'Add content type' }).at(-1)!
  await waitFor(() => expect(addType.disabled).toBe(true))
  await press('Cancel')
  await user.click(sections.getByRole('button', { name: /^Responses/ }))
  await press('Remove 200')
  await press('Add status code')
  // It would take the place of the one that is there.
  const add = screen.getAllByRole<HTMLButtonElement>('button', { name: 'Add status code' }).at(-1)!
  const status = screen.getByLabelText('Status code')
  // 404 is there already and 20 is no status. 204 is free, and complete without a media type. It
  // comes last because the click after the loop adds what the field then holds.
  for (const [typed, isRefused] of [
    ['404', true],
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
  // `toBe` asks for the very same object: nothing at all was saved.
  expect(operation).toBe(saved)
  // Nothing is typed again before the second attempt, so it can only succeed if the failed one has
  // kept the draft.
  problem = ''
  await press('Save edits for review')
  // Parameters are compared by their sorted names, so their order is left open. The reference has
  // no name and counts as `shared`; capitals sort first, which puts `X-Trace` at the front.
  await waitFor(() =>
    expect(operation).toEqual({
      ...saved,
      parameters: expect.toSatisfy(
        (all: { name?: string }[]) =>
          `${all.map(({ name = 'shared' }) => name).sort()}` === 'X-Trace,dryRun,id,shared',
      ),
      requestBody: {
        content: { ...saved.requestBody!.content, 'application/xml': { schema: { type: 'string' } } },
      },
      responses: { 204: { description: '' }, 404: { description: 'Gone' } },
    }),
  )
})

test('what has lost its last part goes as a whole', async () => {
  // The selector picks the section's entry in the navigation, as the same words may stand
  // elsewhere on the page.
  const choose = (section: string) => fireEvent.click(screen.getByText(section, { selector: 'nav strong' }))
  await press('Edit this endpoint')
  choose('Request body')
  // After the first round one media type is left and the body stays. The second round has to take
  // the body along.
  for (const type of ['application/json', 'application/xml']) await press(`Remove ${type}`)
  choose('Responses')
  await press('Add response format')
  // Submits the form with the media type it suggests, which is `application/json` for a response
  // without content. Removing that again must leave the response without a `content` member, not
  // with an empty one.
  fireEvent.submit(screen.getByText(/^Current response: 200/).closest('form')!)
  await press('Remove application/json')
  await press('Save edits for review')
  const { requestBody: _, ...left } = saved
  await waitFor(() => expect(operation).toEqual(left))
  // `toEqual` passes over members that are `undefined`, so only this line shows that the member
  // itself is gone.
  expect(operation).not.toHaveProperty('requestBody')
})

test('edits that were given up do not come back', async () => {
  await press('Edit this endpoint')
  fireEvent.change(summary(), { target: { value: 'Half a though' } })
  await press('Discard changes')
  await press('Edit this endpoint')
  // Opened again, the editor has to begin from the saved operation and not from the abandoned
  // draft.
  expect(summary().value).toBe('Change a pet')
})

test('each word goes where it was typed', async () => {
  const choose = (section: string) => fireEvent.click(screen.getByText(section, { selector: 'nav strong' }))
  const change = (label: string, value: string) =>
    fireEvent.change(screen.getByLabelText(label), { target: { value } })
  await press('Edit this endpoint')
  change('Description', 'All of it')
  choose('Request body')
  // Set before a media type is removed, so the result also shows that the removal keeps
  // `required`.
  fireEvent.click(screen.getByLabelText(/Required/))
  await press('Remove application/json')
  choose('Responses')
  // The arrow key alone has to open 404, since the next line already looks for the field of its
  // description.
  fireEvent.keyDown(screen.getByRole('option', { name: '200' }), { key: 'ArrowDown' })
  change('404 · Description', 'Nobody knows it')
  // The names only count the rounds. Each time the form is submitted with its own suggestion, the
  // first known type that isn't there yet, which gives these three in this order.
  for (const _ of ['application/json', 'application/xml', 'text/plain']) {
    await press('Add response format')
    fireEvent.submit(screen.getByText(/^Current response: 404/).closest('form')!)
  }
  // Goes back to the second of the three, so that the text schema must land there and not in the
  // type added last.
  change('Wire format (Content-Type)', 'application/xml')
  await press('Make it a text')
  // Chosen only to be removed, which must leave the other two as they are.
  change('Wire format (Content-Type)', 'application/json')
  await press('Remove application/json')
  await press('Add status code')
  change('Status code', '410')
  change('Description', 'Gone for good')
  // The box is ticked at first. Without a body the new response consists of its description alone,
  // though the form has a media type to suggest.
  fireEvent.click(screen.getByLabelText('Return a response body'))
  fireEvent.submit(screen.getByLabelText('Status code').closest('form')!)
  await press('Save edits for review')
  // The request body has an XML schema as well, and the edit of the one in the response must not
  // reach it.
  const { 'application/xml': xml } = saved.requestBody!.content!
  // `text/plain` still has the empty object schema that it was created with.
  const content = {
    'application/xml': { schema: { type: 'string' } },
    'text/plain': { schema: { type: 'object', properties: {} } },
  }
  await waitFor(() =>
    expect(operation).toEqual({
      ...saved,
      description: 'All of it',
      requestBody: { required: true, content: { 'application/xml': xml } },
      responses: {
        ...saved.responses,
        404: { description: 'Nobody knows it', content },
        410: { description: 'Gone for good' },
      },
    }),
  )
})
