// @vitest-environment jsdom
import { cleanup, render, screen } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { i18n } from '../../locales/i18n'
import { i18nReady } from '../../platform/texts-ready'
import { docsViewerMessages } from '../translated/docs-viewer-messages'
import { definitionDocument, definitionYaml } from './definition-document'
import { type WordKeeper, WordKeeperContext } from './open-text'
import { SpecDefinitionPreview } from './spec-definition-preview'

// Replaces the diff editor with two read-only text areas, so that the compare test can read each
// side by its label.
vi.mock('../../editor', () => ({
  SpecDiffView: ({ original, modified }: { original: string; modified: string }) => (
    <>
      <textarea aria-label="Before" readOnly value={original} />
      <textarea aria-label="After" readOnly value={modified} />
    </>
  ),
}))

// Returned so that Vitest waits for it: the tests find elements by their translated text.
beforeEach(() => i18nReady)
afterEach(cleanup)

/**
 * Mixes what must vanish, `post` and the COPY operation, with what must stay: `get`, and
 * `servers`, which belongs to the path as a whole.
 */
const pet = { get: { summary: 'List' }, post: {}, additionalOperations: { COPY: {} }, servers: [] }

// Both shapes must give the same YAML: the bare path item is wrapped under `/pets`, while the part
// with `paths` loses `/orders`. The method is given in capitals to show that its case does not
// matter.
test.each([
  ['a path item', pet],
  ['a part of a document', { paths: { '/pets': pet, '/orders': {} } }],
])('%s becomes a document of one operation', (_, part) => {
  expect(
    definitionYaml(definitionDocument(JSON.stringify(part), { path: '/pets', method: 'GET' })),
  ).toBe(`openapi: 3.2.0
info:
  title: Preview
  version: 1.0.0
paths:
  /pets:
    get:
      summary: List
    servers: []
`)
})

// `kind` and `callKind` contradict each other on purpose: only the streaming kind may appear.
// `retries` is no known connection name, so it has to land in the advanced part.
test('a contract of its own shows where it is reached and what its messages look like', async () => {
  const operation = {
    summary: 'Watch the stock',
    'x-grpc': {
      service: 'shop.Stock',
      method: 'Watch',
      kind: 'server_streaming',
      callKind: 'unary',
      reflection: true,
      retries: 3,
      requestSchema: { type: 'object' },
      messages: [{ name: 'First', type: 'json', body: '{"id": 1}' }],
    },
  }
  render(
    <SpecDefinitionPreview
      json={JSON.stringify({ post: operation })}
      path="/stock"
      method="post"
      status="New"
    />,
  )
  const view = screen.getByRole('article')
  expect([...view.querySelectorAll('dl > div')].map((row) => row.textContent)).toEqual([
    'Serviceshop.Stock',
    'MethodWatch',
    'Call typeServer streaming',
    'Server reflection✓',
  ])
  // No word keeper surrounds this render, so only the sent part of the first message starts open.
  expect([...view.querySelectorAll('details')].map((part) => [part.textContent, part.open])).toEqual([
    ['Advanced configuration{\n  "retries": 3\n}', false],
    ['Request / client message fields{\n  "type": "object"\n}', false],
    ['Sent message{"id": 1}', true],
  ])
  expect(screen.getAllByRole('radio').map(({ textContent }) => textContent)).toEqual(['Visual', 'OAS'])

  await userEvent.click(screen.getByRole('radio', { name: 'OAS' }))
  // Eight spaces stand before `service` because it lies below `paths`, `/stock`, `post` and
  // `x-grpc`, at two spaces each.
  expect(document.querySelector('pre')!.textContent).toContain('x-grpc:\n        service: shop.Stock\n')
})

// `kept` maps the word to its name, so `{{secret}}` stands for 'swordfish' and shows as pressed.
// Clicking it must hand back the word itself, not the variable.
test('whoever is about to write a definition sees all that is sent, and keeps a word of it', async () => {
  const toggle = vi.fn<WordKeeper['toggle']>()
  const messages = [{ type: 'text', body: 'AUTH {{secret}}' }, { body: '{"pin": 4711}' }]
  render(
    <WordKeeperContext value={{ kept: new Map([['swordfish', 'secret']]), toggle }}>
      <SpecDefinitionPreview
        json={JSON.stringify({ get: { 'x-websocket': { url: 'ws://a.test/live', messages } } })}
        path="/live"
        method="get"
      />
    </WordKeeperContext>,
  )
  // The second message would be closed without a keeper; with one, all that is sent must be open.
  expect([...document.querySelectorAll('details')].every(({ open }) => open)).toBe(true)
  await userEvent.click(screen.getByRole('button', { name: '4711' }))
  await userEvent.click(screen.getByRole('button', { name: '{{secret}}', pressed: true }))
  // '4711' is named after the JSON member before it, while nothing in front of `{{secret}}` gives
  // a name.
  expect(toggle.mock.calls).toEqual([
    ['4711', 'pin'],
    ['swordfish', undefined],
  ])
})

// The old document also has a `get` under `/animals`, the new path. It must not show up in the
// comparison, because the old side is cut down by `originalPlace` alone.
test('an operation that moves is compared with what stands at its old place', async () => {
  const old = { '/pets': { get: { summary: 'Old' } }, '/animals': { get: { summary: 'Another' } } }
  render(
    <SpecDefinitionPreview
      json={JSON.stringify({ paths: { '/animals': { post: { summary: 'New' } } } })}
      path="/animals"
      method="post"
      originalJson={JSON.stringify({ paths: old })}
      originalPlace={{ path: '/pets', method: 'get' }}
    />,
  )
  await userEvent.click(screen.getByRole('radio', { name: 'Compare changes' }))
  const text = (side: string) => screen.getByLabelText<HTMLTextAreaElement>(side).value
  expect(text('Before')).toContain('  /pets:\n    get:\n      summary: Old\n')
  expect(text('Before')).not.toContain('Another')
  expect(text('After')).toContain('  /animals:\n    post:\n      summary: New\n')
})

// The text is not JSON, so no document can be made from it and the preview falls back to a status
// message.
test('a text that is no definition is shown as it is', () => {
  render(<SpecDefinitionPreview json="GET /pets already exists." path="/pets" method="get" />)
  expect(screen.getByText('GET /pets already exists.').role).toBe('status')
})

test('every text of the reference viewer has its counterpart in the interface', () => {
  const messages = Object.values(docsViewerMessages(i18n.t))
  // i18next gives back the key when a translation is missing, so a text shaped like 'debug.copy'
  // counts as missing, as does an empty one. 'Copied' has no dot and passes.
  expect(messages.filter((text) => !text || /^\w+(\.\w+)+$/.test(text))).toEqual([])
})
