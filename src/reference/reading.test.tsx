// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen, waitFor, within } from '@testing-library/react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { useDocumentStore } from '../documents/use-document-store'
import { i18nReady } from '../platform/texts-ready'
import { Specleaf } from '.'
import type { downloadDocs } from './docs-tool/download-docs'
import { DownloadMenu } from './docs-tool/download-menu'
import { useHostedLinks } from './docs-tool/hosting/hosted-links'
import { HostingBar } from './docs-tool/hosting/hosting-bar'
import { tellPublishing } from './docs-tool/hosting/publishing'
import { useHosting } from './docs-tool/hosting/use-hosting'

/**
 * vi.mock is moved above the imports, so the function its factory uses has to be created with
 * vi.hoisted to exist by then.
 */
const download = vi.hoisted(() => vi.fn<typeof downloadDocs>())
vi.mock('./docs-tool/download-docs', () => ({ downloadDocs: download }))
// jsdom has no CSS.escape. String hands the text back unescaped, so ids in these tests must be
// usable in a selector as they are.
vi.stubGlobal('CSS', { escape: String })
// jsdom does not lay out pages and lacks these scrolling methods, so calls to them would throw.
Element.prototype.scrollIntoView = () => {}
Element.prototype.scrollTo = () => {}
// Setting open is enough for role queries to find the dialog, since a closed one counts as hidden.
HTMLDialogElement.prototype.showModal = function () {
  this.open = true
}
// Fires no close event, unlike a browser, so a test cannot depend on one.
HTMLDialogElement.prototype.close = function () {
  this.open = false
}
// Reports each observed element as visible at once, within observe itself, so that parts waiting
// to come into view are drawn without any scrolling.
vi.stubGlobal(
  'IntersectionObserver',
  class {
    constructor(readonly tell: (entries: object[]) => void) {}
    observe(target: Element) {
      this.tell([{ target, isIntersecting: true }])
    }
    disconnect() {}
  },
)
/**
 * Never cleared between the tests, so they compare the last call and not the number of calls.
 */
const copied = vi.fn(async (_: string) => {})
/**
 * Without a layout the width would be 0. Each test of the viewer sets it before rendering: 2000
 * for a wide pane with the code beside the text, 500 for a narrow one with drawers.
 */
const room = vi.spyOn(Element.prototype, 'clientWidth', 'get')

/**
 * object('bark') gives an object schema with one string property of that name, so a single word
 * identifies the schema in the rendered page.
 */
const object = (...names: string[]) => ({
  type: 'object',
  properties: Object.fromEntries(names.map((name) => [name, { type: 'string' }])),
})
const json = (schema: object) => ({ description: 'OK', content: { 'application/json': { schema } } })
/**
 * The words are distinct so that each assertion can point to one place: 'nickname' belongs to the
 * 200 response, 'reason' to the 404, and 'bark', 'swim' and 'purr' to the three alternatives of a
 * body. Neither tag is used by an operation.
 */
const shop = {
  openapi: '3.2.0',
  info: { title: 'Shop', version: '1', description: 'Hello' },
  servers: [{ url: 'https://one.test' }, { url: 'https://two.test' }],
  tags: [
    { name: 'Refunds', description: 'In a week.' },
    { name: 'Bills', description: 'Each month.' },
  ],
  paths: {
    '/pets': {
      get: {
        summary: 'List pets',
        responses: { 200: json(object('nickname')), 404: json(object('reason')) },
      },
      post: {
        summary: 'Add a pet',
        requestBody: {
          content: {
            'application/json': { schema: { oneOf: [object('bark'), object('swim'), object('purr')] } },
          },
        },
        responses: {},
      },
    },
  },
}
type Shop = typeof shop
/**
 * Changes a deep copy, so that shop stays the same for later tests and the viewer receives a new
 * object as its input.
 */
const edited = (change: (document: Shop) => void) => {
  const next = structuredClone(shop)
  change(next)
  return next
}
const page = (document: object) => <Specleaf input={document} autoUpgrade={false} />
/**
 * In document order: the tests take the first as the program that calls the operation and the last
 * as the response example. It queries anew on each call, as samples are replaced.
 */
const samples = () => screen.getAllByLabelText('Code sample').map(({ textContent }) => textContent)

// The queries look for English words, so the texts have to be loaded before anything is rendered.
beforeEach(async () => {
  await i18nReady
  vi.stubGlobal('navigator', { ...navigator, clipboard: { writeText: copied } })
})
// Unmounts what was rendered; otherwise screen would also find elements of the test before.
afterEach(cleanup)

test('programs call the chosen server in the chosen way, and what is edited beside them breaks nothing', async () => {
  room.mockReturnValue(2000)
  const { rerender } = render(page(shop))
  await screen.findAllByLabelText('Code sample')
  expect(samples()[0]).toContain('https://one.test/pets')
  fireEvent.change(screen.getByLabelText('Server URL'), { target: { value: 'https://two.test' } })
  expect(samples()[0]).toContain('https://two.test/pets')
  // Options appear after the click, hence the wait. The selector looks inside options only, so the
  // same word on a button or in the text is not taken. Both operations have these boxes, and the
  // first is used.
  const choose = async (label: string, option: string) => {
    fireEvent.click(screen.getAllByRole('combobox', { name: label })[0]!)
    fireEvent.click(await screen.findByText(option, { selector: '[role="option"] *' }))
  }
  await choose('Code language', 'Python')
  await choose('HTTP client', 'Requests')
  // The s flag lets the dot cross line breaks, as the import and the address stand on different
  // lines.
  await waitFor(() => expect(samples()[0]).toMatch(/requests.*https:\/\/two\.test\/pets/s))

  fireEvent.click(screen.getByText('404', { selector: '[role="radiogroup"] *' }))
  await waitFor(() => expect(samples().at(-1)).toContain('reason'))
  fireEvent.click(screen.getAllByLabelText('Copy code').at(-1)!)
  expect(copied).toHaveBeenLastCalledWith(expect.stringContaining('reason'))
  // Opens the last alternative, the one with 'purr', which the edit below takes away while it is
  // open.
  fireEvent.click([...document.querySelectorAll('.kre-oas-alternative')].at(-1)!)
  fireEvent.click(screen.getByText('purr', { selector: 'button *, button' }))
  expect(copied).toHaveBeenLastCalledWith('purr')

  // Somebody takes away what is being read.
  rerender(
    page(
      edited((document) => {
        document.servers.pop()
        // delete accepts only optional properties, and the type derived from shop makes 404 a
        // required one.
        delete (
          document.paths['/pets'].get.responses as Partial<Shop['paths']['/pets']['get']['responses']>
        )[404]
        document.paths['/pets'].post.requestBody.content['application/json'].schema.oneOf.pop()
      }),
    ),
  )
  // The chosen 404 is gone, so the example falls back to the 200 response with 'nickname'.
  await waitFor(() => expect(samples().at(-1)).toContain('nickname'))
  expect(samples()[0]).toContain('https://one.test/pets')
  await screen.findByText('swim', { selector: 'button *, button' })
})

test('in a narrow pane the navigation opens over the text, and closes once something was chosen', async () => {
  room.mockReturnValue(500)
  // Stays in place for the later tests as well. A mock is used because it records in contexts
  // which element the method was called on.
  const reached = vi.fn()
  Element.prototype.scrollIntoView = reached
  render(page(shop))
  const drawer = () => screen.queryByRole('dialog', { name: 'Navigation' })
  // A tag and an operation are reached differently, so both are tried. The drawer closes after
  // each choice and is opened again in each round.
  for (const [name, place] of [
    ['Bills', 'Bills'],
    ['Add a pet', 'Add a pet'],
  ] as const) {
    fireEvent.click(await screen.findByLabelText('Open navigation'))
    const tree = within(drawer()!)
    // The keys that search belong to an editor beside it.
    const editor = document.createElement('textarea')
    // The class marks the textarea as an editor. The key event bubbles up from it, so the test
    // shows that the shortcut heeds where the key was pressed.
    editor.className = 'monaco-editor'
    document.body.append(editor)
    fireEvent.keyDown(editor, { key: 'f', ctrlKey: true })
    const search = tree.getByPlaceholderText('Find anything')
    expect(document.activeElement).not.toBe(search)
    // The same keys pressed outside the editor do move the focus to the search.
    fireEvent.keyDown(document.body, { key: 'f', ctrlKey: true })
    expect(document.activeElement).toBe(search)
    // It was added to the page by hand, so cleanup would not take it away.
    editor.remove()
    fireEvent.click(tree.getByText(name))
    expect(drawer()).toBeNull()
    // For the tag, the last element scrolled to must carry its name; for the operation, the bar
    // above the text must name it.
    if (name === 'Bills') expect(reached.mock.contexts.at(-1)).toMatchObject({ textContent: place })
    else screen.getByText(place, { selector: '.kre-oas-reading-bar span' })
  }
})

test('of several examples, ways to sign in and receivers, the chosen one is shown and copied', async () => {
  room.mockReturnValue(2000)
  // named('Bob') has the summary "About Bob", by which it is chosen, and a value containing 'Bob',
  // by which the shown example is recognised.
  const named = (name: string) => ({ summary: `About ${name}`, value: { name } })
  // Hides the global document within this test. The paths of shop are replaced, leaving one
  // operation, so the choices below need no index.
  const document = {
    ...shop,
    components: {
      securitySchemes: {
        key: { type: 'apiKey', in: 'header', name: 'X-Key' },
        login: { type: 'http', scheme: 'basic', description: 'Ask *Ann* for one.' },
        token: { type: 'http', scheme: 'bearer' },
      },
    },
    paths: {
      '/pets': {
        get: {
          security: [{ key: [] }, { login: [] }, { token: [] }],
          responses: {
            200: {
              description: 'OK',
              content: {
                'application/json': { examples: { a: named('Ann'), b: named('Bob'), c: named('Cid') } },
              },
            },
          },
          callbacks: {
            sold: { '{$request.query.sold}': { post: { summary: 'Tells of a sale', responses: {} } } },
            lost: {
              '{$request.query.lost}': {
                post: {
                  summary: 'Tells of a loss',
                  parameters: [{ name: 'since', in: 'query', schema: { type: 'string' } }],
                  responses: {},
                },
              },
            },
          },
        },
      },
    },
  }
  render(page(document))
  await screen.findAllByLabelText('Code sample')
  const choose = async (label: string, option: string) => {
    fireEvent.click(screen.getByRole('combobox', { name: label }))
    fireEvent.click(await screen.findByText(option, { selector: '[role="option"] *' }))
  }
  await choose('Authentication', 'login')
  // Accepts a header or a command-line option, as either form shows that basic authentication was
  // chosen.
  await waitFor(() => expect(samples()[0]).toMatch(/Basic|--user|-u /))
  await choose('Response example', 'About Bob')
  await waitFor(() => expect(samples().at(-1)).toContain('Bob'))
  fireEvent.click(screen.getAllByLabelText('Copy code').at(-1)!)
  expect(copied).toHaveBeenLastCalledWith(expect.stringContaining('Bob'))
  fireEvent.click(screen.getByText('How to sign in'))
  // The name in an em element shows that the description went through Markdown; the fold builds it
  // only after the click.
  await screen.findByText('Ann', { selector: 'em' })
  fireEvent.click(screen.getByText('Tells of a loss'))
  // Only the second receiver has this parameter, so finding it proves that the choice changed.
  await screen.findByText('since')
})

test('what is unfolded, opened beside the text or written as Markdown is about the operation as it stands', async () => {
  room.mockReturnValue(500)
  // Nested one level down, so that its field 'street' stays out of the page until the parent is
  // unfolded.
  const address = {
    type: 'object',
    properties: { street: { type: 'string', maxLength: 80, pattern: '^.+$' } },
  }
  // Replaces the 200 response and leaves the 404 as it was.
  const withAddress = edited(({ paths }) => {
    const properties = { nickname: { type: 'string' }, address }
    Object.assign(paths['/pets'].get.responses, { 200: json({ type: 'object', properties }) })
  })
  const { rerender } = render(page(withAddress))
  const toggle = await screen.findByText('Show child parameters')
  expect(screen.queryByText('street')).toBeNull()
  fireEvent.click(toggle)
  screen.getByText('street')
  fireEvent.click(screen.getByText('Hide child parameters'))
  expect(screen.queryByText('street')).toBeNull()

  // Gives undefined once the text field is gone, which tells a closed view from an empty text.
  const markdown = () => screen.queryByLabelText<HTMLTextAreaElement>('Operation Markdown')?.value
  fireEvent.click(within(screen.getByRole('region', { name: 'List pets' })).getByText('View as Markdown'))
  await waitFor(() => expect(markdown()).toContain('List pets'))
  fireEvent.click(within(screen.getByRole('dialog', { name: 'Markdown' })).getByText('Copy for LLM'))
  await waitFor(() => expect(copied).toHaveBeenLastCalledWith(markdown()))
  // Another text has to be asked for anew.
  rerender(
    page(
      edited(({ paths }) => {
        // Starts from shop again, so the address disappears along with the old summary.
        paths['/pets'].get.summary = 'All pets'
      }),
    ),
  )
  // The summary stands in several places, which a query for a single element would reject.
  await screen.findAllByText('All pets')
  await waitFor(() => expect(markdown()).toBeUndefined())

  fireEvent.click(screen.getByText('Code'))
  // Looks the dialog up anew each time, so null after closing means that it is no longer open.
  const codes = () => screen.queryByRole('dialog', { name: 'Code examples' })
  await waitFor(() => expect(codes()!.textContent).toContain('https://one.test/pets'))
  fireEvent.click(within(codes()!).getAllByRole('button', { name: /Close/ })[0]!)
  expect(codes()).toBeNull()
})

/**
 * The id doubles as the name, and the content is a minimal document, since these tests care only
 * about which one is active.
 */
const record = (id: string) => ({
  id,
  name: id,
  value: 'paths: {}',
  path: null,
  hash: null,
  dirty: false,
  closed: false,
})
/**
 * useHosting needs a component to run in. Menu and bar are drawn together so that both follow the
 * same active document.
 */
function Tools() {
  const hosting = useHosting()
  return (
    <>
      <DownloadMenu />
      <HostingBar {...hosting} />
    </>
  )
}

test('a download and a publication belong to their document, and each is made once', async () => {
  useDocumentStore.setState({ documents: [record('shop'), record('bank')], activeId: 'shop' })
  render(<Tools />)
  // Never resolves and rejects only on abort, so the download stays under way until it is
  // cancelled.
  download.mockImplementation(
    (_, __, signal) =>
      new Promise((_, fail) => signal!.addEventListener('abort', () => fail(new Error('Aborted')))),
  )
  const start = async () => {
    fireEvent.click(await screen.findByText('Download'))
    fireEvent.click(await screen.findByText(/HTML/))
  }
  await start()
  const cancel = await screen.findByText(/^Cancel · /)
  // One call, made for the document that was active at the start.
  expect(download.mock.calls.map(([{ id }, format]) => [id, format])).toEqual([['shop', 'html']])
  // The store is changed from outside React, so act is needed for the new state to be drawn before
  // the next check.
  act(() => useDocumentStore.setState({ activeId: 'bank' }))
  expect(screen.queryByText(/^Cancel · /)).toBeNull()
  act(() => useDocumentStore.setState({ activeId: 'shop' }))
  // The first button was removed on the switch and another drawn on return, so it has to be looked
  // up again before the click.
  expect(cancel.isConnected).toBe(false)
  fireEvent.click(screen.getByText(/^Cancel · /))
  await screen.findByText('Download')
  // A cancelled download rejects too, but is not reported to the reader as a failure.
  expect(screen.queryByRole('alert')).toBeNull()

  const link = { documentId: 'd', organizationId: 'o', mcpEnabled: false }
  // Link and message are set together, so the bar is drawn with both. While isWaiting is true,
  // "Unpublish" must be disabled.
  act(() => {
    useHostedLinks.setState({ shop: link })
    tellPublishing('shop', { status: 'Published.', isWaiting: true })
  })
  expect(screen.getByText<HTMLButtonElement>('Unpublish').disabled).toBe(true)
  screen.getByText('Published.')
  fireEvent.click(screen.getByText('Copy document link'))
  // The copied link ends in the documentId of the hosted link, 'd', not in the local id 'shop'.
  expect(copied).toHaveBeenLastCalledWith(expect.stringMatching(/\/documents\/d$/))
  act(() => useDocumentStore.setState({ activeId: 'bank' }))
  act(() => useDocumentStore.setState({ activeId: 'shop' }))
  // The message does not come back after switching to another document and returning.
  expect(screen.queryByText('Published.')).toBeNull()
})
