// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { MemoryRouter } from 'react-router'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { useDocumentStore } from '../../documents/use-document-store'
import { parseSpecCached } from '../../openapi/parse-spec'
import { i18nReady } from '../../platform/texts-ready'
import { RequestExplorer } from './request-explorer'

vi.spyOn(Element.prototype, 'clientHeight', 'get').mockReturnValue(900)
vi.spyOn(HTMLElement.prototype, 'offsetHeight', 'get').mockReturnValue(900)
Element.prototype.scrollIntoView = () => {}
Element.prototype.scrollTo = () => {}

const value = `openapi: 3.2.0
tags: [{name: pets}, {name: admin}, {name: shop}]
paths:
  /pets:
    get: {summary: List, tags: [pets, admin]}
`
const user = userEvent.setup()
const document = () => parseSpecCached(useDocumentStore.getState().documents[0]!.value) as never
const row = (name: string) => screen.findAllByRole('treeitem', { name: new RegExp(name) })
const choose = async (name: string) => user.click(await screen.findByRole('menuitem', { name }))

beforeEach(async () => {
  await i18nReady
  const shop = { id: 'd', name: 'Shop', value, path: null, hash: null, dirty: false, closed: false }
  useDocumentStore.setState({ documents: [shop], activeId: 'd', ready: true })
  const ignore = () => {}
  render(
    <MemoryRouter>
      <RequestExplorer documentId="d" onNewRequest={ignore} onOpen={ignore} onDelete={ignore} />
    </MemoryRouter>,
  )
})
afterEach(cleanup)

test('an operation that goes to another folder stays in those that it was not taken from', async () => {
  await user.click(screen.getByRole('button', { name: 'Expand all' }))
  const [, inAdmin] = await row('List')
  fireEvent.contextMenu(inAdmin!)
  await choose('Move to folder')
  await choose('shop')
  await waitFor(() => expect(document()).toHaveProperty('paths./pets.get.tags', ['pets', 'shop']))
})
