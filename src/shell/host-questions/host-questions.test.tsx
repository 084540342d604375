// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { CredentialQuestion, ShellQuestion } from '../../bridge/services/shell'
import { answerQuestion, useCredentialQuestions } from '../../documents/credentials/credential-questions'
import { i18nReady } from '../../platform/texts-ready'
import { HostQuestions } from './host-questions'
import { receiveQuestions, useWaitingQuestions } from './waiting-questions'

// jsdom does not lay out pages and lacks this method, which the list calls for each row reached by
// key.
Element.prototype.scrollIntoView = () => {}
const user = userEvent.setup()
const press = async (name: string) => user.click(await screen.findByRole('button', { name }))
/**
 * The disk of the fake host; a slash at the end marks a folder. Tests add to it and nothing resets
 * it, so later tests see what earlier ones left.
 */
const tree: Record<string, string[]> = {
  '/home': ['apis/', 'notes.txt', 'pets.yaml', 'shop.yaml'],
  '/home/apis': ['old/', 'cats.yaml'],
  '/home/apis/old': [],
}
/**
 * The slash only tells the kind: "apis/" in "/home" becomes the folder "apis" at "/home/apis".
 */
const entry = (folder: string, name: string) => ({
  ...{ name: name.replace('/', ''), path: `${folder}/${name.replace('/', '')}`, folder: name.endsWith('/') },
  ...{ sizeBytes: 1, modifiedAt: 0 },
})
/**
 * The parent is the path up to its last slash, "/home/apis" for "/home/apis/old". The top has
 * null, which ends the way up.
 */
const listing = (path: string) => ({
  ...{ path, parent: path === '/home' ? null : path.slice(0, path.lastIndexOf('/')) },
  ...{ entries: tree[path]!.map((name) => entry(path, name)), places: [{ name: 'Home', path: '/home' }] },
})
/** Of the folders that are read slowly: lets them come. */
let late: Record<string, () => void> = {}
const answer = vi.fn()
/**
 * Replaced by the listener that the shell gets; calling it plays the host that asks.
 */
let ask = (_: ShellQuestion | CredentialQuestion) => {}
const filters = [{ name: 'API', extensions: ['yaml'] }]
const openFiles: ShellQuestion = {
  ...{ id: 'open', kind: 'open-files', title: 'fileChooser.open', filters, multiple: true },
}

beforeEach(async () => {
  // The tests look for buttons by their English texts, which have to be loaded first.
  await i18nReady
  // The chooser remembers its last folder here, and the next test would begin in it.
  localStorage.clear()
  answer.mockClear()
  late = {}
  vi.stubGlobal('shellApi', {
    answer,
    onAsk: (listener: typeof ask) => (ask = listener),
    // No path means the home folder, as when the chooser has none to begin with.
    async listFolder(path = '/home') {
      // Any function under a path marks it as slow. The wait puts its own resolver in that place,
      // which the test calls to let the folder come.
      if (late[path]) await new Promise<void>((resolve) => (late[path] = resolve))
      if (tree[path]) return { success: true, listing: listing(path) }
      // A path that is no folder counts as a file if its parent lists the last part:
      // "/home/pets.yaml" gives ENOTDIR, "/home/new.yaml" gives ENOENT.
      const isFile = tree[path.slice(0, path.lastIndexOf('/'))]?.includes(path.split('/').at(-1)!)
      return { success: false, code: isFile ? 'ENOTDIR' : 'ENOENT', error: `No folder ${path}` }
    },
    async createFolder(parent: string, name: string) {
      if (tree[`${parent}/${name}`]) return { success: false, error: 'It is there already.' }
      tree[`${parent}/${name}`] = []
      return { success: true, path: `${parent}/${name}` }
    },
  })
  // Comes after the stub, since the listener is handed to the fake host here.
  receiveQuestions()
  render(<HostQuestions />)
})
afterEach(() => {
  cleanup()
  // Some tests end with a question still open, which would be the first one shown in the next
  // test.
  useWaitingQuestions.setState([], true)
})

/**
 * Looks in the rows alone, as the name of a folder can also stand in the path above them.
 */
const named = (name: string) => screen.findByText(name, { selector: '[role="option"] span' })

test('files are chosen by key and by mouse, and questions wait for one another', async () => {
  await act(async () => ask(openFiles))
  for (const id of ['more', 'second']) await act(async () => ask({ ...openFiles, id }))
  await named('pets.yaml')
  // The filter lets only yaml files through.
  expect(screen.queryByText('notes.txt')).toBeNull()
  await user.click(await named('pets.yaml'))
  await user.keyboard('{Shift>}')
  await user.click(await named('shop.yaml'))
  await user.keyboard('{/Shift}{Control>}')
  // Once too often, and back.
  for (const name of ['pets.yaml', 'shop.yaml', 'pets.yaml']) await user.click(await named(name))
  // Shift made it both files. The three clicks with Control leave shop, then nothing, then pets.
  await user.keyboard('{/Control}')
  await press('Open')
  expect(answer.mock.calls).toEqual([['open', ['/home/pets.yaml']]])
  answer.mockClear()

  // The next question has taken over, with nothing chosen from the one before.
  await user.click(await named('pets.yaml'))
  await user.keyboard('{Shift>}')
  await user.click(await named('shop.yaml'))
  await user.keyboard('{/Shift}')
  await press('Open')
  expect(answer.mock.calls).toEqual([['more', ['/home/pets.yaml', '/home/shop.yaml']]])

  await user.dblClick(await named('apis'))
  await named('cats.yaml')
  // The step in the path is named "home" after the folder; the place beside the list is "Home".
  await user.click(screen.getByText('home', { selector: 'ol button' }))
  await named('shop.yaml')
  await user.click(await screen.findByRole('button', { name: 'Cancel' }))
  expect(answer).toHaveBeenLastCalledWith('second', null)
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull())
})

test('a folder that is read slowly takes the place of no later one', async () => {
  // Only a mark that makes the folder slow; the real resolver takes its place once it is read.
  late['/home'] = () => {}
  await act(async () => ask(openFiles))
  // A whole path does not wait for the first folder, which is still on its way.
  await user.type(await screen.findByRole('textbox'), '/home/apis{Enter}')
  await named('cats.yaml')
  // The first folder arrives last, and must not push out the one entered since.
  await act(async () => late['/home']!())
  await named('cats.yaml')
  expect(screen.queryByText('shop.yaml')).toBeNull()
})

test('a new folder is entered and chosen; one that is there already says so', async () => {
  await act(async () => ask({ id: 'folder', kind: 'open-folder', title: 'fileChooser.open' }))
  await user.dblClick(await named('apis'))
  await named('old')
  await press('New folder')
  const field = await screen.findByRole('textbox', { name: 'Name of the new folder' })
  // Taken, because the tree has a key "/home/apis/old"; its empty array still counts as there.
  await user.type(field, 'old{Enter}')
  await screen.findByText('It is there already.')
  await user.clear(field)
  await user.type(field, 'mine{Enter}')
  await screen.findByText('mine', { selector: 'ol button' })
  expect(screen.queryByText('It is there already.')).toBeNull()
  // No row is chosen in the new folder, so the answer is the folder itself.
  await press('Choose this folder')
  expect(answer).toHaveBeenCalledWith('folder', ['/home/apis/mine'])
})

test('a file is replaced only after a warning about that one, and each question has a name of its own', async () => {
  const save = (id: string, name: string): ShellQuestion => ({
    ...{ id, name, kind: 'save-file', title: 'fileChooser.save', filters },
  })
  await act(async () => ask(save('first', 'pets.yaml')))
  await act(async () => ask(save('second', 'new.yaml')))
  await named('pets.yaml')
  const field = () => screen.getByRole<HTMLInputElement>('textbox', { name: 'File name' })
  // A click on a folder must leave the name to save under as it is.
  await user.click(await named('apis'))
  expect(field().value).toBe('pets.yaml')
  await press('Save')
  await screen.findByText(/pets\.yaml/, { selector: '[role="alert"]' })
  await user.clear(field())
  // The name has changed, so Enter brings a new warning and no answer yet.
  await user.type(field(), 'shop.yaml{Enter}')
  await screen.findByText(/shop\.yaml/, { selector: '[role="alert"]' })
  expect(answer).not.toHaveBeenCalled()
  await press('Replace')
  await waitFor(() => expect(answer).toHaveBeenCalledWith('first', ['/home/shop.yaml']))
  // The second question starts with its own name, not with the "shop.yaml" typed for the first.
  expect(field().value).toBe('new.yaml')
  // Without an ending it would never be listed again.
  await user.clear(field())
  // Neither "new" nor "new.yaml" exists, so the ending is added and no warning comes between.
  await user.type(field(), 'new')
  await press('Save')
  await waitFor(() => expect(answer).toHaveBeenLastCalledWith('second', ['/home/new.yaml']))
})

test('a chooser begins where it was last, or where there is something', async () => {
  // The fake host knows no such folder, so the chooser has to fall back to the home folder.
  localStorage.setItem('korrindal.file-chooser.folder', '/gone')
  await act(async () => ask(openFiles))
  await named('pets.yaml')
  await press('Cancel')
})

test('each question whether something is allowed gets its own answer', async () => {
  const question = (id: string): ShellQuestion => ({
    ...{ id, kind: 'confirm', values: { folder: `/home/${id}` } },
    ...{ title: 'hostQuestions.readFolder.title', text: 'hostQuestions.readFolder.text' },
    accept: 'hostQuestions.readFolder.accept',
  })
  for (const id of ['one', 'two', 'three']) await act(async () => ask(question(id)))
  const asked = () => screen.getByRole('alertdialog').textContent
  expect(asked()).toContain('/home/one')
  await press('Read folder')
  expect(asked()).toContain('/home/two')
  await press('Cancel')
  // Closing the dialog counts as a no, just like Cancel.
  await press('Close')
  await waitFor(() => expect(answer).toHaveBeenCalledTimes(3))
  expect(answer.mock.calls).toEqual([
    ['one', []],
    ['two', null],
    ['three', null],
  ])
})

test('credentials leave only after a yes', async () => {
  const wish = { documentId: 'shop', origin: 'https://else.example', foreign: [] } as never
  for (const answerOfUser of ['keep', 'send'] as const) {
    void ask({ id: answerOfUser, kind: 'credentials', wish })
    // The question is read from the store right after it was asked, and answered there without a
    // click.
    await answerQuestion(useCredentialQuestions.getState()[0]!, answerOfUser)
  }
  await waitFor(() => expect(answer).toHaveBeenCalledTimes(2))
  // A yes is an empty list, since there are no paths to give; a no is null.
  expect(answer.mock.calls).toEqual([
    ['keep', null],
    ['send', []],
  ])
})

test('each way to a folder leads there, and each kind of file is there to be chosen', async () => {
  await act(async () => ask(openFiles))
  await named('shop.yaml')
  const list = () => screen.getByRole('listbox')
  const key = (name: string) => fireEvent.keyDown(list(), { key: name })
  const shows = async (name: string) => void (await named(name))
  const chosen = () => list().querySelector('[aria-selected="true"]')?.textContent
  // Keys choose the row they reach, so no click is needed.
  key('End')
  expect(chosen()).toContain('shop.yaml')
  // The first row is the folder "apis", and Enter on a folder opens it.
  key('Home')
  key('Enter')
  await shows('cats.yaml')
  // Set before the folder is entered, as the fake host builds its listing when asked.
  tree['/home/apis/old'] = ['one.yaml', 'other.yaml', 'pets.yaml']
  await user.dblClick(await named('old'))
  await shows('one.yaml')
  // The same letter again leads to the next.
  for (const name of ['other.yaml', 'one.yaml']) {
    // The cursor starts on "one.yaml", so the first "o" goes on to "other.yaml" and the second
    // comes round again.
    key('o')
    expect(chosen()).toContain(name)
  }
  key('Backspace')
  await shows('cats.yaml')
  fireEvent.click(screen.getByText('Home', { selector: 'nav button' }))
  await shows('shop.yaml')
  key('Home')
  key('Enter')
  await shows('cats.yaml')
  fireEvent.click(screen.getByLabelText('Folder above'))
  await shows('shop.yaml')
  // Who types a path goes on in its field.
  key('/')
  expect(document.activeElement).toBe(screen.getByRole('textbox'))

  // Among files a folder is none.
  fireEvent.click(await named('shop.yaml'))
  // The range runs from "shop.yaml" up to the folder "apis", which is left out.
  fireEvent.keyDown(list(), { key: 'Home', shiftKey: true })
  expect([...list().querySelectorAll('[aria-selected="true"] span')].map((each) => each.textContent)).toEqual(
    ['pets.yaml', 'shop.yaml'],
  )
  // One filter has index 0, so 1 is the entry for all files.
  fireEvent.change(screen.getByLabelText('File types'), { target: { value: '1' } })
  fireEvent.click(await named('notes.txt'))
  await press('Open')
  expect(answer.mock.calls).toEqual([['open', ['/home/notes.txt']]])
})
