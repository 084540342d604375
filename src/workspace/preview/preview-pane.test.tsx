// @vitest-environment jsdom
import { cleanup, render, screen } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { useDocumentStore } from '../../documents/use-document-store'
import { i18nReady } from '../../platform/texts-ready'
import type { SpecleafProps } from '../../reference'
import { PreviewPane, type PreviewPaneProps } from './preview-pane'

// A page without a layout can neither show the code editor nor scroll through documentation.
vi.mock('../../editor', () => ({
  OpenApiSchemaEditor: ({ value }: { value: string }) => <pre>{value}</pre>,
  // The prefix sets this summary apart from the one a proposal shows.
  PatchDiffPane: ({ summary }: { summary: string }) => <p>Changed: {summary}</p>,
}))
// The button is named after the edit label, or after the input as JSON when there is no label. The
// document's viewer is therefore found as "Edit documentation", and a proposal's, which gets no
// label, by its spec. A click asks to edit "notify" on "/stock".
vi.mock('../../reference/translated/localized-specleaf', () => ({
  LocalizedSpecleaf: ({ input, onEditOperation, editOperationLabel }: SpecleafProps) => (
    <button type="button" onClick={() => onEditOperation?.({ path: '/stock', method: 'notify' } as never)}>
      {editOperationLabel ?? JSON.stringify(input)}
    </button>
  ),
}))

// Returning the promise makes Vitest wait for the texts, which the queries below look up in
// English.
beforeEach(() => i18nReady)
afterEach(cleanup)

const nothing = () => {}
/**
 * By default an empty document in the visual view; each test passes only what differs.
 */
const pane = (props: Partial<PreviewPaneProps> = {}) => (
  <PreviewPane
    viewMode="visual"
    onViewModeChange={nothing}
    hasSelectedPath={false}
    previewSpec={{}}
    yamlValue="openapi: 3.2.0"
    onYamlChange={nothing}
    onSwitchToYaml={nothing}
    {...props}
  />
)
const button = (name: string) => screen.getByRole<HTMLButtonElement>('button', { name })

test('an empty document offers its text; a broken one says so there', async () => {
  const onSwitchToYaml = vi.fn()
  const { rerender } = render(pane({ onSwitchToYaml }))
  expect(screen.getByText('No endpoints yet')).toBeTruthy()
  // No onDismissError is passed, so the message counts as one about the text and takes the place
  // of the empty view.
  rerender(pane({ onSwitchToYaml, errorMessage: 'Cannot parse document.' }))
  expect(screen.queryByText('No endpoints yet')).toBeNull()
  expect(screen.getByRole('alert').textContent).toContain('Cannot parse document.')
  await userEvent.click(button('Edit source'))
  expect(onSwitchToYaml).toHaveBeenCalledOnce()
})

test('an applied change goes before a proposal, and that before the document', async () => {
  const onSendRevision = vi.fn()
  const onApply = vi.fn()
  const proposal = {
    summary: 'Add orders',
    cardId: 'card 7',
    spec: { openapi: '3.2.0' },
    revisionText: 'Shorter names',
    onRevisionTextChange: nothing,
    onSendRevision,
    onApply,
    onClose: nothing,
  }
  const diff = { summary: 'Add pets', base: '', result: '', onRevert: nothing, onClose: nothing }
  // Both are passed at once, so this shows which one wins. The next render drops the diff, and the
  // proposal appears.
  const { rerender } = render(pane({ hasSelectedPath: true, proposal, diff }))
  expect(screen.getByText('Changed: Add pets')).toBeTruthy()
  expect(screen.queryByText('Add orders')).toBeNull()
  expect(screen.queryByRole('button', { name: 'Documentation settings' })).toBeNull()

  rerender(pane({ hasSelectedPath: true, proposal }))
  expect(button('{"openapi":"3.2.0"}')).toBeTruthy()
  const field = screen.getByRole('textbox')
  // Shift and Enter together must not send the revision; Enter alone does.
  await userEvent.type(field, '{Shift>}{Enter}{/Shift}')
  expect(onSendRevision).not.toHaveBeenCalled()
  await userEvent.type(field, '{Enter}')
  expect(onSendRevision).toHaveBeenCalledOnce()
  await userEvent.click(button('Apply now'))
  // Comparing all calls proves that there was one, and that it received the card's id and not the
  // click event.
  expect(onApply.mock.calls).toEqual([['card 7']])

  // A single space counts as no text, so there is nothing to send.
  rerender(pane({ hasSelectedPath: true, proposal: { ...proposal, revisionText: ' ' } }))
  expect(button('Send revision').disabled).toBe(true)
})

/**
 * The method is spelled "Notify" here, while the mocked viewer reports "notify", so the edit has
 * to find the operation despite the different case. The uneven layout is deliberate input too: a
 * rewritten document would not match it.
 */
const text = (summary: string) => `{
  "openapi": "3.2.0", "info": {"title": "Shop", "version": "1.10"},
  "paths": {"/stock": {"additionalOperations": {"Notify": {"summary": "${summary}", "x-protocol": "a2a"}}}}
}
`
const value = () => useDocumentStore.getState().documents[0]!.value

test('documentation that is edited goes to its place in the text, unless the operation has changed', async () => {
  const shop = { id: 'shop', name: 'shop.json', path: null, hash: null, dirty: true, closed: false }
  // The edit works on the active document of the store, so the text goes there and not into the
  // pane's yamlValue.
  useDocumentStore.setState({ activeId: 'shop', documents: [{ ...shop, value: text('Watch') }] })
  render(pane({ hasSelectedPath: true }))
  const openEditor = () => userEvent.click(button('Edit documentation'))

  await openEditor()
  // Its code is loaded now.
  const summary = await screen.findByLabelText('Summary')
  await userEvent.clear(summary)
  await userEvent.type(summary, 'Watch the stock')
  await userEvent.click(button('Save'))
  await expect.poll(() => screen.queryByRole('dialog')).toBeNull()
  // The whole text is compared, so spacing, key order and the final line break must survive, with
  // only the summary replaced.
  expect(value()).toBe(text('Watch the stock'))

  await openEditor()
  await userEvent.type(await screen.findByLabelText('Summary'), ' again')
  // Changes the operation while its editor is open, so the save meets something other than what
  // the editor started from.
  useDocumentStore.getState().update('shop', text('Changed meanwhile'))
  await userEvent.click(button('Save'))
  expect((await screen.findByRole('alert')).textContent).toMatch(
    /^This operation changed while you were editing/,
  )
  // The refused save must leave the newer text in place.
  expect(value()).toBe(text('Changed meanwhile'))
})
