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
const remove = vi.fn()
const open = vi.fn()
const user = userEvent.setup()
const document = () => parseSpecCached(useDocumentStore.getState().documents[0]!.value) as never
const row = (name: string) => screen.findAllByRole('treeitem', { name: new RegExp(name) })
const choose = async (name: string) => user.click(await screen.findByRole('menuitem', { name }))

let turn = 0
beforeEach(async () => {
  await i18nReady
  // Each remembers which of its folders are open.
  const id = `shop ${++turn}`
  const shop = { id, name: 'Shop', value, path: null, hash: null, dirty: false, closed: false }
  useDocumentStore.setState({ documents: [shop], activeId: id, ready: true })
  remove.mockClear()
  render(
    <MemoryRouter>
      <RequestExplorer documentId={id} onNewRequest={() => {}} onOpen={open} onDelete={remove} />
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

test('an operation is deleted by a second click', async () => {
  await user.click(screen.getByRole('button', { name: 'Expand all' }))
  fireEvent.contextMenu((await row('List'))[0]!)
  await choose('Delete')
  expect(remove).not.toHaveBeenCalled()
  await choose('Delete operation?')
  expect(remove).toHaveBeenCalledOnce()
})

test('folders are made, named and taken away in their place, and lose nothing', async () => {
  await user.click(screen.getByRole('button', { name: 'Expand all' }))
  const folder = async (name: string, item: string) => {
    fireEvent.contextMenu((await row(`^${name}`))[0]!)
    await choose(item)
  }
  const field = () => screen.findByLabelText<HTMLInputElement>('Folder name')
  const tags = () => (document() as { tags: object[] }).tags
  await folder('shop', 'New subfolder')
  await user.type(await field(), 'carts{Enter}')
  await waitFor(() => expect(tags()).toContainEqual({ name: 'carts', parent: 'shop' }))
  await folder('pets', 'Rename folder')
  await user.clear(await field())
  await user.type(await field(), 'admin{Enter}')
  await screen.findByText(/already exists/)
  await user.clear(await field())
  await user.type(await field(), 'animals{Enter}')
  await waitFor(() => expect(document()).toHaveProperty('paths./pets.get.tags', ['animals', 'admin']))
  await waitFor(async () => expect(await row('List')).toHaveLength(2))

  const copied = vi.spyOn(navigator.clipboard, 'writeText')
  fireEvent.contextMenu((await row('List'))[0]!)
  await choose('Copy path')
  await waitFor(() => expect(copied).toHaveBeenCalledWith('/pets'))
  await folder('animals', 'Delete folder')
  await user.click(await screen.findByRole('menuitem', { name: /animals/ }))
  await waitFor(() => expect(document()).toHaveProperty('paths./pets.get.tags', ['admin']))
  expect(remove).not.toHaveBeenCalled()
})

test('what is new begins where its menu was opened, and each row opens its own request', async () => {
  await user.click(screen.getByRole('button', { name: 'Expand all' }))
  const menu = async (name: string, ...items: string[]) => {
    fireEvent.contextMenu((await row(name))[0]!)
    for (const item of items) await choose(item)
  }
  await menu('^admin', 'New HTTP operation')
  fireEvent.change(await screen.findByLabelText('Path'), { target: { value: '/carts' } })
  fireEvent.change(screen.getByLabelText('Operation name'), { target: { value: 'Carts' } })
  await user.click(screen.getByRole('button', { name: 'Save to specification' }))
  await waitFor(() =>
    expect(document()).toHaveProperty('paths./carts', {
      get: {
        summary: 'Carts',
        operationId: 'getCarts',
        tags: ['admin'],
        responses: { 200: { description: 'Successful response' } },
      },
    }),
  )
  const opened = () => open.mock.lastCall?.[0]?.metadata
  await waitFor(() => expect(opened()).toMatchObject({ path: '/carts', method: 'get' }))
  await menu('List', 'Open')
  expect(opened()).toMatchObject({ path: '/pets', method: 'get' })
  fireEvent.click((await row('Carts'))[0]!)
  expect(opened()).toMatchObject({ path: '/carts', method: 'get' })
})
