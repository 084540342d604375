// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { HeldEdit } from '../../base/held-edits'
import { useDocumentStore } from '../../documents/use-document-store'
import { i18nReady } from '../../platform/texts-ready'
import type { downloadDocs } from './download-docs'
import { useDocsExport } from './use-docs-export'
import { useProtocolDocsEditor } from './use-protocol-docs-editor'

/**
 * Vitest moves `vi.mock` above the imports, and its factory may run before an ordinary constant
 * has a value. `vi.hoisted` moves the mock up with it.
 */
const download = vi.hoisted(() => vi.fn<typeof downloadDocs>(async () => {}))
vi.mock('./download-docs', () => ({ downloadDocs: download }))
/**
 * All that the simplified field below reads and writes of a schema.
 */
interface Titled {
  title?: string
}
// One input takes the place of the schema tree: what is typed becomes the whole schema, as `{
// title }`. The tests can then tell by its title which schema landed where.
vi.mock('../../schema-designer/schema-tree-field', () => ({
  SchemaTreeField: ({ schema, onChange }: { schema: Titled; onChange: (schema: Titled) => void }) => (
    <input
      aria-label="Fields"
      value={schema.title ?? ''}
      onChange={({ target }) => onChange({ title: target.value })}
    />
  ),
}))

// jsdom has no `scrollTo` for elements, so a component that scrolls would throw.
Element.prototype.scrollTo = () => {}

/**
 * `Watch` with a capital stands only in the summary, the path being in lower case. So
 * `text.replace('Watch', …)` in the tests changes the summary and nothing else.
 */
const text =
  'openapi: 3.2.0\npaths:\n  /watch:\n    post:\n      summary: Watch\n      x-grpc: {service: Shop}\n'
/**
 * Reads the store at each call, which lets `waitFor` see a later save.
 */
const value = () => useDocumentStore.getState().documents[0]!.value

/**
 * The least that both hooks need: a button to open the editor, one to download, and a place for
 * the editor itself.
 */
function Documentation() {
  const { edit, editor } = useProtocolDocsEditor()
  const docs = useDocsExport()
  return (
    <>
      <button type="button" onClick={() => edit({ path: '/watch', method: 'post' })}>
        Edit
      </button>
      <button type="button" onClick={() => void docs.download('html')}>
        Download
      </button>
      {editor}
    </>
  )
}

const user = userEvent.setup()
/**
 * `hidden` also finds buttons outside the accessibility tree, where the page behind a modal dialog
 * can be.
 */
const press = async (name: string) => user.click(await screen.findByRole('button', { name, hidden: true }))
const summary = async () => screen.findByLabelText<HTMLInputElement>('Summary')
/**
 * Replaces the whole value in one change event, not key by key.
 */
const type = async (value: string) => fireEvent.change(await summary(), { target: { value } })

// The queries go by English labels, so the texts must be there before anything is rendered; the
// document must be, too, as `Edit` opens an operation of it.
beforeEach(async () => {
  await i18nReady
  const shop = { id: 'shop', name: 'Shop', path: '/shop.yaml', hash: null, dirty: false, closed: false }
  useDocumentStore.setState({ documents: [{ ...shop, value: text }], activeId: 'shop' })
  render(<Documentation />)
})
afterEach(cleanup)

// Two ways out of the editor are told apart here: Escape closes it and keeps the draft, while
// Cancel throws the draft away.
test('what is written about a call stays until it is saved or given up', async () => {
  await press('Edit')
  await type('Watch the stock')
  await user.keyboard('{Escape}')
  await press('Edit')
  expect((await summary()).value).toBe('Watch the stock')
  await press('Cancel')
  await press('Edit')
  expect((await summary()).value).toBe('Watch')
  await type('Watch the stock')

  // Somebody else has written something else there meanwhile.
  useDocumentStore.getState().update('shop', text.replace('Watch', 'Look'))
  // The draft was begun on `Watch`, and the document says `Look` by now. The save is refused: the
  // draft stays in the editor and the other change stays in the document.
  await press('Save')
  await screen.findByText(/changed/)
  expect((await summary()).value).toBe('Watch the stock')
  expect(value()).toContain('summary: Look')

  // Giving up the draft makes the editor start from the present text, so the next save has nothing
  // to collide with.
  await press('Cancel')
  await press('Edit')
  expect((await summary()).value).toBe('Look')
  await type('Watch all')
  fireEvent.change(screen.getByLabelText('Description'), { target: { value: 'Tells each change.' } })
  await press('Save')
  await waitFor(() => expect(value()).toContain('summary: Watch all'))
  expect(value()).toContain('description: Tells each change.')
  expect(screen.queryByLabelText('Summary')).toBeNull()
})

// Only the endpoint is edited; the other key of `x-a2a` must come through the save untouched.
test('the documentation of an agent says where it listens', async () => {
  const agent = 'x-a2a: {endpoint: https://old.test, operation: send}'
  useDocumentStore.getState().update('shop', text.replace('x-grpc: {service: Shop}', agent))
  await press('Edit')
  fireEvent.change(await screen.findByLabelText('Endpoint'), { target: { value: 'https://new.test' } })
  await press('Save')
  await waitFor(() => expect(value()).toContain('https://new.test'))
  expect(value()).toContain('operation: send')
})

test('each message is described by itself, and so is what comes back', async () => {
  // Three messages, so that the middle one can be changed while its neighbours show that nothing
  // else was touched.
  const messages = ['Ask', 'Tell', 'End'].map((name) => ({ name, type: 'json', body: '{}' }))
  const grpc = { service: 'Shop', messages }
  useDocumentStore
    .getState()
    .update('shop', JSON.stringify({ paths: { '/watch': { post: { 'x-grpc': grpc } } } }))
  await press('Edit')
  const fill = async (label: string, value: string) =>
    fireEvent.change(await screen.findByLabelText(label), { target: { value } })
  const choose = async (message: string) => {
    await user.click(await screen.findByRole('combobox', { name: 'Message groups' }))
    await user.click(await screen.findByRole('option', { name: message }))
  }
  await choose('Tell')
  await fill('Message name', 'Say')
  await fill('Fields', 'said')
  // Until here `Fields` meant the request of the chosen message; from here on it means the
  // response.
  await user.click(screen.getByRole('radio', { name: /^Response/ }))
  await fill('Fields', 'heard')
  // The choice of the response outlasts the change of group, which is why `all` ends up in the
  // `responseSchema` of the operation.
  await choose('Operation contract')
  await fill('Fields', 'all')
  await press('Add message')
  await press('Save')
  const schema = (title: string) => ({ title })
  // `toMatchObject` lets objects have further keys but holds arrays to their length, so there must
  // be exactly four messages: the three from the start and the added one, named by its position.
  await waitFor(() =>
    expect(JSON.parse(value()).paths['/watch'].post['x-grpc']).toMatchObject({
      service: 'Shop',
      responseSchema: schema('all'),
      messages: [
        messages[0],
        { name: 'Say', requestSchema: schema('said'), responseSchema: schema('heard') },
        messages[2],
        { name: 'Message 4' },
      ],
    }),
  )
})

test('a download has the last letter that was typed', async () => {
  const typed = text.replace('Watch', 'Watch it')
  // The edit is only held, so the store still has the old text when the button is pressed. The new
  // text reaches the download only if held edits are written first.
  new HeldEdit(() => useDocumentStore.getState().update('shop', typed)).hold()
  await press('Download')
  expect(download.mock.lastCall![0].value).toBe(typed)
})
