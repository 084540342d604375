// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen, waitFor, within } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { flushEdits } from '../../base/held-edits'
import { useDocumentStore } from '../../documents/use-document-store'
import { i18nReady } from '../../platform/texts-ready'
import DocumentSchemasDialog from './document-schemas-dialog'

// jsdom has neither scrollIntoView nor CSS.escape, and it does no layout: unless mocked, both
// client sizes read 0, and a list that draws just the rows that fit would be empty.
Element.prototype.scrollIntoView = () => {}
vi.stubGlobal('CSS', { escape: String })
vi.spyOn(Element.prototype, 'clientHeight', 'get').mockReturnValue(600)
vi.spyOn(Element.prototype, 'clientWidth', 'get').mockReturnValue(600)

const user = userEvent.setup()
const text = () => useDocumentStore.getState().documents[0]!.value
/**
 * Changes the document past the dialog, as another writer would; act lets the dialog render the
 * new text before the test goes on.
 */
const written = (value: string) => act(() => useDocumentStore.getState().update('shop', value))

// The tests find their elements by English labels, so the texts must be loaded first.
beforeEach(async () => {
  await i18nReady
  const value = `openapi: 3.1.0
components:
  schemas:
    Pet: {type: object, properties: {name: {type: string}, owner: {$ref: '#/components/schemas/Owner'}}}
    Owner: {type: object, properties: {id: {type: string}}}
`
  const document = { id: 'shop', name: 'Shop', value, path: null, hash: null, dirty: false, closed: false }
  useDocumentStore.setState({ documents: [document], activeId: 'shop', ready: true })
})
afterEach(() => {
  vi.useRealTimers()
  cleanup()
})

/**
 * The section with the designer is labelled with the name of its schema. Finding the region thus
 * also waits until that schema is the one shown.
 */
const shown = async (name: string) => within(await screen.findByRole('region', { name }))
/** Types a text into a field and leaves it. */
async function type(field: HTMLElement, value: string) {
  fireEvent.change(field, { target: { value } })
  await user.type(field, '{Enter}')
}

test('a schema is made, named and renamed with all that refers to it, but never over another one', async () => {
  render(<DocumentSchemasDialog documentId="shop" onClose={() => {}} />)
  const added = screen.getByLabelText<HTMLInputElement>('New schema', { selector: 'input' })
  // Escape empties the field and leaves the dialog open.
  await user.type(added, 'Odrer{Escape}')
  expect(added.value).toBe('')
  await type(added, 'Order')
  // Pet exists already: the rename is refused here, and the form below refuses it for a new
  // schema. Order keeps its name, as the next rename starts from it.
  await type((await shown('Order')).getByLabelText('Name'), 'Pet')
  await type(screen.getByLabelText('New schema', { selector: 'input' }), 'Pet')
  expect(text()).toContain('Pet: {type: object, properties: {name: ')
  await type((await shown('Order')).getByLabelText('Name'), 'Purchase')
  await shown('Purchase')

  await user.click(screen.getByRole('treeitem', { name: 'Owner' }))
  await type((await shown('Owner')).getByLabelText('Name'), 'Person')
  await shown('Person')
  // The reference inside Pet has followed the rename.
  expect(text()).toContain('#/components/schemas/Person')

  await user.click(screen.getByRole('button', { name: 'Delete Person' }))
  await user.click(await screen.findByRole('button', { name: 'Delete' }))
  // The colon matters: it looks for the schema itself, not for the reference in Pet, where a quote
  // follows the name. With Person gone no chosen name is left, so the first schema, Pet, is shown.
  await waitFor(() => expect(text()).not.toContain('Person:'))
  // Also while one of its fields has the focus.
  fireEvent.keyDown((await shown('Pet')).getByLabelText('Name'), { key: 'z', ctrlKey: true })
  await waitFor(() => expect(text()).toContain('Person:'))
})

test('what is designed is joined with what others write meanwhile, and stays in view', async () => {
  render(<DocumentSchemasDialog documentId="shop" onClose={() => {}} />)
  const pet = await shown('Pet')
  // What is typed waits until somebody asks for it.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const [description] = pet.getAllByLabelText('Description')
  fireEvent.change(description!, { target: { value: 'What it is called' } })
  // One change is in another schema, the other in the very field whose description is still held
  // back.
  written(
    text().replace('id: {type: string}', 'id: {type: integer}').replace('name: {', 'name: {maxLength: 9, '),
  )
  expect(text()).toContain('maxLength')
  // What was typed must outlast the new text that came in from outside.
  expect(pet.getAllByLabelText<HTMLInputElement>('Description')[0]!.value).toBe('What it is called')
  fireEvent.click(pet.getAllByLabelText(/^Optional/)[0]!)
  // Deleting a field takes two clicks: the first only brings up the button that confirms.
  fireEvent.click(pet.getByLabelText('Delete owner'))
  fireEvent.click(pet.getByLabelText('Confirm delete owner'))
  written(text().replace('maxLength: 9', 'maxLength: 10'))
  expect(pet.queryByLabelText(/owner/)).toBeNull()
  // Hands in whatever is still held, without waiting for a timer. The text must then hold the
  // changes of both sides.
  act(flushEdits)
  expect(text()).toMatch(/maxLength: 10/)
  expect(text()).toMatch(/What it is called/)
  expect(text()).not.toMatch(/owner/)
  // Either way of writing a list will do, in brackets or with dashes.
  expect(text()).toMatch(/required: *\[? *name|required:\s+- name/)
  expect(text()).toMatch(/id: {type: integer}/)

  vi.useRealTimers()
  // Another program renames it.
  written(text().replace(/\bPet:/, 'Animal:'))
  // Nobody has clicked in the list, so the view follows by position: Animal stands where Pet
  // stood, among as many names as before.
  await shown('Animal')
})

test('what the table has no column for is folded below it, and who comes for a schema takes it along', async () => {
  const close = vi.fn()
  render(<DocumentSchemasDialog documentId="shop" onClose={close} />)
  await shown('Pet')
  await user.click(screen.getByRole('treeitem', { name: 'Owner' }))
  const owner = await shown('Owner')
  await user.click(owner.getByText('Configure constraints'))
  fireEvent.change(await owner.findByLabelText('maxProperties'), { target: { value: '7' } })
  act(flushEdits)
  // The dot doesn't match a line break, so maxProperties must stand on Owner's own line.
  expect(text()).toMatch(/Owner: \{type: object.*maxProperties: 7/)
  await user.click(screen.getByRole('button', { name: 'Delete Owner' }))
  await user.click(await screen.findByRole('button', { name: 'Cancel' }))
  expect(text()).toContain('Owner:')
  await user.click(screen.getByRole('button', { name: 'Close' }))
  // Closing hands over the schema last looked at, and does so once.
  expect(close).toHaveBeenCalledExactlyOnceWith('Owner')
})
