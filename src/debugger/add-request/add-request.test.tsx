// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { i18nReady } from '../../platform/texts-ready'
import { AddToSpecModal, type AddToSpecModalProps, type OperationChoice } from './add-to-spec-modal'
import { type Folder, folderTree } from './folder-tree'
import { isRequestPath, normalPath } from './request-path'

test.each<[string, string?]>([
  ['pets/{id}', '/pets/{id}'],
  [' /pets/{id}/{part}.json ', '/pets/{id}/{part}.json'],
  ['/', '/'],
  [''],
  ['/pets/{id'],
  ['/pets/{}'],
  ['/pets/{a/b}'],
  ['/all pets'],
  ['/pets?limit=1'],
  ['/pets#top'],
  ['https://pets.test/pets'],
  ['//pets.test/pets'],
])('the path %j', (typed, stored?: string) => {
  const path = normalPath(typed)
  expect(isRequestPath(path) ? path : undefined).toBe(stored)
})

const outline = (folders: Folder[]): unknown =>
  folders.map(({ label, children }) => (children.length > 0 ? [label, outline(children)] : label))

test('folders are nested and sorted by what they are called; parents in a circle lose none', () => {
  const tags = [
    { name: 'v10' },
    { name: 'v9', 'x-displayName': ' V 9 ' },
    { name: 'b', parent: 'a', summary: 'Zebra' },
    { name: 'c', parent: 'a' },
    { name: 'a', parent: 'gone' },
    { name: 'left', parent: 'right' },
    { name: 'right', parent: 'left' },
    { name: ' ' },
  ]
  expect(outline(folderTree(tags))).toEqual([['a', ['c', 'Zebra']], 'V 9', 'v10', ['left', ['right']]])
})

beforeEach(() => i18nReady)
afterEach(cleanup)

const button = (name: string) => screen.getByRole<HTMLButtonElement>('button', { name })

function openDialog(props: Partial<AddToSpecModalProps> = {}) {
  const onConfirm = vi.fn<(choice: OperationChoice) => void>()
  const onClose = vi.fn()
  render(
    <AddToSpecModal
      open
      onClose={onClose}
      onConfirm={onConfirm}
      tags={[{ name: 'A' }]}
      servers={[{ url: 'https://pets.test' }]}
      initialPath="/pets"
      initialMethod="GET"
      {...props}
    />,
  )
  return { onConfirm, onClose }
}

test('a new folder in a folder becomes the choice; its keys mean the folder, not the dialog', async () => {
  const { onConfirm, onClose } = openDialog({ initialTitle: ' List pets ', serverUrl: 'https://old.test' })
  await userEvent.click(button('New subfolder in A'))
  await userEvent.keyboard('A')
  expect(screen.getByRole('alert').textContent).toBe('A folder with this name already exists here.')
  expect(button('Save to specification').disabled).toBe(true)
  await userEvent.keyboard('{Escape}')
  expect(onClose).not.toHaveBeenCalled()

  await userEvent.click(button('New subfolder in A'))
  screen.getByRole('button', { name: 'A', pressed: true })
  for (const { disabled } of [button('New folder'), button('New subfolder in A')]) expect(disabled).toBe(true)
  await userEvent.keyboard(' B {Enter}')
  expect(document.activeElement?.textContent).toBe('B')
  await userEvent.click(button('Save to specification'))
  expect(onConfirm.mock.calls).toEqual([
    [
      {
        folder: 'B',
        newFolders: [{ name: 'B', parent: 'A' }],
        path: '/pets',
        method: 'get',
        title: 'List pets',
        overwrite: false,
        serverUrl: 'https://old.test',
      },
    ],
  ])
})

test('of several folders and servers, those that are pressed are what the operation gets', async () => {
  const tags = [{ name: 'A' }, { name: 'B', parent: 'A' }, { name: 'C' }]
  const servers = ['https://one.test', 'https://two.test'].map((url) => ({ url }))
  const { onConfirm } = openDialog({ tags, servers, serverUrl: 'https://old.test', initialFolder: 'C' })
  // A folder opens and closes without being chosen.
  fireEvent.click(screen.getByRole('button', { name: 'A', expanded: true }))
  expect(screen.queryByText('B')).toBeNull()
  // A new one in it opens it.
  await userEvent.click(button('New subfolder in A'))
  await userEvent.keyboard('E{Escape}')
  screen.getByText('B')
  fireEvent.click(screen.getAllByRole('button', { name: 'C' }).at(-1)!)
  fireEvent.change(screen.getByLabelText(/server/i), { target: { value: 'https://two.test' } })
  await userEvent.click(button('Save to specification'))
  fireEvent.click(button('B'))
  await userEvent.click(button('Save to specification'))
  await userEvent.click(button('New folder'))
  await userEvent.keyboard('D{Enter}')
  await userEvent.click(button('Save to specification'))
  expect(onConfirm.mock.calls.map(([{ folder, newFolders }]) => [folder, newFolders])).toEqual([
    ['C', undefined],
    ['B', undefined],
    ['D', [{ name: 'D' }]],
  ])
  expect(onConfirm.mock.calls.map(([{ serverUrl }]) => serverUrl)).toEqual(Array(3).fill('https://two.test'))
})

test('an operation is replaced only with a consent, which another method takes back', async () => {
  const { onConfirm } = openDialog({
    operationAt: ({ path, method }) => (path === '/pets' && method !== 'put' ? {} : undefined),
  })
  const consent = () => screen.getByRole<HTMLInputElement>('checkbox')
  expect(button('Update operation').disabled).toBe(true)
  await userEvent.click(consent())
  expect(consent().checked).toBe(true)
  expect(button('Update operation').disabled).toBe(false)
  await userEvent.selectOptions(screen.getByLabelText('Method'), 'POST')
  expect(consent().checked).toBe(false)
  await userEvent.selectOptions(screen.getByLabelText('Method'), 'PUT')
  await userEvent.click(button('Save to specification'))
  expect(onConfirm.mock.calls[0]![0]).toMatchObject({ method: 'put', overwrite: false })
})

test('bodies have schemas of the document, or lists of them; only some methods send one', async () => {
  const { onConfirm } = openDialog({ schemas: ['Pet'], initialMethod: 'POST' })
  for (const [label, schema] of [
    ['Request body', 'Pet'],
    ['Response body', 'Pet[]'],
  ] as const) {
    const select = screen.getByLabelText(label)
    await userEvent.click(select)
    await userEvent.selectOptions(select, schema)
  }
  await userEvent.click(button('Save to specification'))
  const responseBody = { schema: 'Pet', isList: true }
  expect(onConfirm.mock.calls[0]![0]).toMatchObject({
    requestBody: { schema: 'Pet', isList: false },
    responseBody,
  })
  await userEvent.selectOptions(screen.getByLabelText('Method'), 'GET')
  await userEvent.click(button('Save to specification'))
  expect(onConfirm.mock.calls[1]![0]).toMatchObject({ responseBody })
  expect(onConfirm.mock.calls[1]![0]).not.toHaveProperty('requestBody')
})

test('a failure is shown, and everything can be tried again', async () => {
  const onConfirm = vi.fn(async () => Promise.reject(new Error('The document is gone.')))
  openDialog({ onConfirm })
  await userEvent.click(button('Save to specification'))
  expect((await screen.findByRole('alert')).textContent).toBe('The document is gone.')
  expect(button('Save to specification').disabled).toBe(false)
  // That was about another place.
  fireEvent.change(screen.getByLabelText('Path'), { target: { value: '/cats' } })
  expect(screen.queryByRole('alert')).toBeNull()
})

test('what was typed stays while a dialog saves, and until that has worked', async () => {
  let fail = (_: Error) => {}
  const onConfirm = vi.fn(() => new Promise<void>((_, reject) => (fail = reject)))
  const { onClose } = openDialog({ onConfirm, initialTitle: 'List' })
  const title = screen.getByLabelText<HTMLInputElement>('Operation name')
  await userEvent.type(title, ' pets')
  await userEvent.selectOptions(screen.getByLabelText('Method'), 'POST')
  await userEvent.click(button('Save to specification'))
  expect(onConfirm).toHaveBeenCalledWith(expect.objectContaining({ title: 'List pets', method: 'post' }))
  await userEvent.keyboard('{Escape}')
  expect(onClose).not.toHaveBeenCalled()
  fail(new Error('The disk is full.'))
  await screen.findByText('The disk is full.')
  expect(title.value).toBe('List pets')
  await userEvent.keyboard('{Escape}')
  expect(onClose).toHaveBeenCalled()
})
