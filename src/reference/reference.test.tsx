// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen, within } from '@testing-library/react'
import { afterEach, expect, test, vi } from 'vitest'
import { isRecord } from '../base/record'
import { atOnce } from '../base/steps'
import { filterTree } from '../base/tree'
import { rememberSecrets } from '../platform/secrets-of-page'
import { Specleaf } from '.'
import { loadApiReference } from './model/load-api-reference'
import { viewerNavigation } from './model/navigation'

// Unmounts what a test has rendered. The queries of screen look through the whole body, so a page
// left standing would be found by the next test as well.
afterEach(cleanup)

/**
 * Builds a new document on each call, since the tests change theirs in place. Under the one path
 * post stands before get, and only post has a tag; the test of links relies on both.
 */
const shop = () => ({
  openapi: '3.2.0',
  info: { title: 'Pets', version: '1', description: 'All *pets*' },
  tags: [{ name: 'pets', description: 'Pets' }],
  externalDocs: { url: 'https://pets.test', description: 'More' },
  paths: {
    '/pets': {
      post: {
        summary: 'Add',
        description: 'Adds one',
        tags: ['pets'],
        parameters: [{ name: 'dry', in: 'query', description: 'Only try', schema: { type: 'boolean' } }],
        requestBody: { description: 'It', content: { 'application/json': { schema: { type: 'object' } } } },
        responses: {
          200: { description: 'Done', headers: { left: { description: 'Calls', schema: { enum: [1] } } } },
        },
      },
      get: { summary: 'List pets', responses: {} },
    },
  },
})

/** Each value of the document in turn, as somebody leaves it who has begun to write something else there. */
function* halfWritten(value: Record<string, unknown>): Generator<string> {
  // The entries are listed before anything changes, so swapping a value doesn't disturb the loop.
  // An array goes through it too, with its positions as keys: tags: ['pets'] yields "tags", then
  // "0".
  for (const [key, before] of Object.entries(value)) {
    // An object that can't be turned into text: its toString is no function, so a template string
    // throws on it, and React throws when it is given as a child.
    value[key] = { toString: 1 }
    yield key
    // Runs when the consumer asks for the next key. The value is back before the walk goes into
    // it, so one value at a time is wrong.
    value[key] = before
    if (isRecord(before) || Array.isArray(before)) yield* halfWritten(before as Record<string, unknown>)
  }
}

/**
 * The settings go into the document by reference, so a value swapped inside one of them here is
 * swapped in the document as well.
 */
const protocols = {
  'x-grpc': { address: 'a.test', service: 'Shop', method: 'Buy', kind: 'unary' },
  'x-websocket': { url: 'wss://a.test', messages: [{ name: 'Hello', type: 'text', body: 'Hi' }] },
  'x-graphql': { endpoint: '/graphql', query: '{ pets }' },
  'x-a2a': { version: '1.0', binding: 'JSONRPC', endpoint: '/agent', method: 'SendMessage' },
  'x-mcp': { transport: 'stdio', command: 'pets', method: 'tools/list' },
}

test.each([
  ['introduction', ({ info }) => info],
  ['folder', ({ tags }) => tags[0]!],
  ['link', ({ externalDocs }) => externalDocs],
  ['operation', ({ paths }) => paths['/pets'].post],
  ['protocol', () => protocols],
] satisfies [string, (document: ReturnType<typeof shop>) => object][])(
  'a value of the wrong type in an %s takes nothing else away',
  async (_, partOf) => {
    const document = shop()
    const calls = Object.entries(protocols).map(([name, settings]) => [
      `/${name}`,
      { post: { [name]: settings } },
    ])
    Object.assign(document.paths, Object.fromEntries(calls))
    for (const key of halfWritten(partOf(document) as Record<string, unknown>)) {
      // The page gets a copy, because the generator goes on changing the document after this
      // round.
      const { container } = render(
        <Specleaf input={structuredClone(document)} autoUpgrade={false} showTree={false} />,
      )
      // Loading takes a while, hence the polling. Seven sections are post and get of /pets and one
      // call for each of the five protocols; the key tells which value made one disappear.
      await expect
        .poll(() => container.querySelectorAll('[data-op-section]').length, {
          message: key,
          interval: 10,
        })
        .toBe(7)
      expect(screen.queryByRole('alert'), key).toBeNull()
      // The hook after each test would come too late: all keys of a part run in one test, and an
      // earlier page would still be there for the query of alerts.
      cleanup()
    }
  },
)

test('of thousands of parameters, a page draws as many as somebody reads', async () => {
  const document = shop()
  const { post } = document.paths['/pets']
  // The first parameter is read for every copy before the new list replaces the old one, so it
  // serves as the pattern for all 700.
  post.parameters = Array.from({ length: 700 }, (_, at) => ({ ...post.parameters[0]!, name: `p${at}` }))
  const { container } = render(<Specleaf input={document} autoUpgrade={false} showTree={false} />)
  const rows = () => container.querySelectorAll('.kre-oas-fields > .kre-oas-field').length
  const more = await screen.findByText('Show more')
  // One is a header of the answer.
  expect(rows()).toBe(501)
  // The click raises the limit from 500 to 1000. That covers all 700 parameters, so with the
  // header there are 701 rows and the button goes.
  fireEvent.click(more)
  expect(rows()).toBe(701)
  expect(screen.queryByText('Show more')).toBeNull()
})

test('guides are read, searched and linked', async () => {
  const document = shop()
  const description = 'How to **cancel**.\n\n## Refunds\n\nIn a week.'
  const guide = { name: 'bills', 'x-displayName': 'Billing', description }
  document.tags.push(guide)
  document.paths['/pets'].post.description = 'About [refunds](#refunds), see [bills](#tag/bills)'
  // A mock notes in its contexts the element on which it was called, which is the one that was
  // scrolled to.
  const reached = vi.fn()
  Element.prototype.scrollIntoView = reached
  render(<Specleaf input={document} autoUpgrade={false} />)
  fireEvent.click(await screen.findByRole('link', { name: 'refunds' }))
  expect(reached.mock.contexts.at(-1)).toMatchObject({ textContent: 'Refunds' })
  fireEvent.click(screen.getByRole('link', { name: 'bills' }))
  expect(reached.mock.contexts.at(-1)).toMatchObject({ textContent: 'Billing' })

  // Neither word of the query is in the name "Billing", and in the description they don't stand
  // side by side. The guide is found by its text, word by word.
  const { tree } = atOnce(viewerNavigation(await loadApiReference(document, { autoUpgrade: false })))
  expect(filterTree(tree, { query: 'how cancel' }).map(({ name }) => name)).toEqual(['Billing'])
})

test('links in descriptions lead to operations and headings, or are text', async () => {
  const document = shop()
  // In the order of the expected results below. ~1 is a slash in a JSON pointer, as %2F is in a
  // percent-encoded address.
  const targets = [
    '#/paths/~1pets/get',
    '#/paths/~1pets',
    '#operation/get:%2Fpets',
    '#tag/pets',
    '#section/Sign-in',
  ]
  // Each has the form of a link, but names something that the document doesn't have, or nothing at
  // all.
  const nowhere = ['#/components/schemas/Pet', '#operation/', '#tag/cats', '#gone', '#/paths/~1cats/get']
  // The text of each link is its own target, so the texts found on the page tell which ones became
  // links.
  document.info.description = `# Sign in!\n${[...targets, ...nowhere].map((to) => `[${to}](${to})`).join(' ')}`
  const reached: string[] = []
  render(
    <Specleaf
      input={document}
      autoUpgrade={false}
      showTree={false}
      onOperationChange={({ method }) => reached.push(method)}
    />,
  )
  await screen.findByText('Sign in!')
  const links = screen.getAllByRole('link').filter(({ textContent }) => textContent.startsWith('#'))
  expect(links.map(({ textContent }) => textContent)).toEqual(targets)
  // Without layout nothing scrolls.
  vi.stubGlobal('CSS', { escape: String })
  Element.prototype.scrollIntoView = () => reached.push('heading')
  for (const link of links) link.click()
  // The path alone leads to its first operation, post, and the tag to the one operation that has
  // it, post again. The last link reaches the heading, which is noted by scrolling instead of by
  // onOperationChange.
  expect(reached).toEqual(['get', 'post', 'get', 'post', 'heading'])
})

test('what is copied for a model has none of the passwords that the page knows', async () => {
  const document = shop()
  const example = { name: 'Rex', key: 'k-7Q2xv9Lm' }
  Object.assign(document.paths['/pets'].post.requestBody.content['application/json'], { example })
  // Has to come before the copying, as the page can leave out only what it has been told.
  rememberSecrets([example.key])
  const copy = vi.fn(async (_: string) => {})
  vi.stubGlobal('navigator', { ...navigator, clipboard: { writeText: copy } })
  render(<Specleaf input={document} autoUpgrade={false} showTree={false} />)
  fireEvent.click((await screen.findAllByRole('button', { name: 'Copy for LLM' }))[0]!)
  // Waiting for the name proves that the example is in the copy. Without it, an empty text would
  // pass the next check too.
  await expect.poll(() => copy.mock.lastCall?.[0]).toContain('Rex')
  expect(copy.mock.lastCall![0]).not.toContain(example.key)
})

test('the buttons of an operation are about that one, and each protocol has its own', async () => {
  const document = shop()
  Object.assign(document.paths, { '/buy': { post: { 'x-grpc': protocols['x-grpc'] } } })
  const done: string[] = []
  // Makes a handler that notes its own name with the operation it was given, so one list shows
  // which button called what, and in which order.
  const note = (name: string) => (operation?: { path: string; method: string }) =>
    void done.push(`${name} ${operation?.method} ${operation?.path}`)
  const { container } = render(
    <Specleaf
      input={document}
      autoUpgrade={false}
      showTree={false}
      onTestOperation={note('test')}
      onChangeOperation={note('change')}
      onOpenSource={note('source')}
      onEditOperation={note('describe')}
    />,
  )
  await expect.poll(() => container.querySelectorAll('[data-op-section]').length).toBe(3)
  // Looks inside the section of one operation, because the others have buttons with the same
  // texts.
  const press = (summary: string, ...names: string[]) => {
    const section = within(screen.getByRole('region', { name: summary }))
    for (const name of names) fireEvent.click(section.getByText(name))
  }
  press('List pets', 'Edit source', 'Edit operation', 'Open in Test')
  expect(done).toEqual(['source', 'change', 'test'].map((name) => `${name} get /pets`))
  const [call] = [...container.querySelectorAll('[data-protocol="grpc"]')]
  const buttons = [...call!.querySelectorAll('.kre-oas-operation-actions > button')]
  for (const button of buttons) fireEvent.click(button)
  // The first three entries are from the section above. All buttons of the gRPC call were pressed,
  // and they led to the handlers for testing and describing, not to those for the source or for
  // changing.
  expect(done.slice(3)).toEqual(['test post /buy', 'describe post /buy'])
})
