// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { MemoryRouter } from 'react-router'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { useCodeScanDialogOpenStore } from '../../platform/panels/code-scan-dialog-store'
import { i18nReady } from '../../platform/texts-ready'
import { useDocumentStore } from '../use-document-store'
import { useVariablesStore } from '../variables/variables-store'
import { GlobalImportDropzone } from './global-import-dropzone'
import { ImportDialogHost } from './import-dialog-host'
import { useImportNoticeStore } from './import-notice-store'
import { openImportDialog } from './open-import-dialog'

const user = userEvent.setup()
/**
 * Waits for the button to appear, so it can be called right after a step that opens or changes the
 * dialog.
 */
const press = async (name: string) => user.click(await screen.findByRole('button', { name }))
const names = () => useDocumentStore.getState().documents.map(({ name }) => name)
const shop = (title: string) => `openapi: 3.2.0\ninfo: {title: ${title}, version: '1'}\npaths: {}\n`
/** Answers of the web, in the order in which they were asked for. */
let answers: ((response: Response) => void)[] = []
/**
 * Index counts the running test's requests from 0, failed and abandoned ones included. A request
 * has to have been made before it can be answered.
 */
const answer = (index: number, text: string, status = 200) =>
  act(async () => answers[index]!(new Response(text, { status })))

beforeEach(async () => {
  // Buttons are found by their wording, so the texts have to be loaded before anything is
  // rendered.
  await i18nReady
  answers = []
  // This fetch ignores its abort signal and stays pending until answer() resolves it, so a test
  // decides when a download ends, even one that the dialog has already given up.
  vi.stubGlobal('fetch', () => new Promise((resolve) => answers.push(resolve)))
  useDocumentStore.setState({ documents: [], activeId: null })
  // The store outlives a test, and importAndTell returns without a word while busy is set.
  useImportNoticeStore.setState({ notice: null, busy: false })
  render(
    <MemoryRouter initialEntries={['/spec']}>
      <ImportDialogHost />
      <GlobalImportDropzone />
    </MemoryRouter>,
  )
  // Opening travels as a window event that the host listens for in an effect, so this has to come
  // after render.
  act(openImportDialog)
})
afterEach(cleanup)

async function ask(address: string) {
  const field = await screen.findByRole<HTMLInputElement>('textbox', { name: 'URL' })
  await waitFor(() => expect(field.disabled).toBe(false))
  fireEvent.change(field, { target: { value: address } })
  await user.type(field, '{Enter}')
}

// The 404 leaves the dialog open with the form in place, so the second address goes into the same
// field without reopening anything.
test('an address that fails can be mended, and its API comes in once', async () => {
  await press('Open from URL')
  await ask('https://a.test/old.yaml')
  await answer(0, 'gone', 404)
  await screen.findByText(/HTTP 404/)
  /** Where what a document refers to is looked for. */
  const places: unknown[] = []
  class Writer {
    onmessage = (_: { data: object }) => {}
    postMessage({ address }: { address?: string }) {
      places.push(address)
      // Replies from within postMessage, so whoever posts must have set onmessage before. The
      // reply is the same document whatever was sent.
      this.onmessage({ data: { value: shop('Shop') } })
    }
    terminate() {}
  }
  vi.stubGlobal('Worker', Writer)
  await ask('https://a.test/new.yaml')
  // The second request is still unanswered here: importUrl clears the old error when it starts,
  // not when it succeeds.
  expect(screen.queryByText(/HTTP 404/)).toBeNull()
  await answer(1, shop('Shop'))
  await waitFor(() => expect(names()).toEqual(['new.yaml']))
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull())
  await screen.findByText(/new\.yaml/)
  // The one entry shows that the address reached the worker a single time, and as the new one, not
  // the one that failed.
  expect(places).toEqual(['https://a.test/new.yaml'])
  // afterEach only unmounts, so without this the stub would stay in place for the tests below.
  vi.stubGlobal('Worker', undefined)
})

test('who closes the dialog hears no more of its download, and can begin another at once', async () => {
  await press('Open from URL')
  await ask('https://a.test/slow.yaml')
  await press('Cancel')
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull())
  // The answer arrives although closing has aborted the download. The exact list at the end shows
  // that nothing of it was imported.
  await answer(0, shop('Slow'))
  act(openImportDialog)
  await press('Open from URL')
  await ask('https://a.test/other.yaml')
  await answer(1, shop('Other'))
  await waitFor(() => expect(names()).toEqual(['other.yaml']))
})

test('pasted text comes in as what it is: an API by its title, an address by its file', async () => {
  await screen.findByRole('dialog')
  const paste = (text: string) => fireEvent.paste(document, { clipboardData: { getData: () => text } })
  paste('https://a.test/pets.yaml ')
  // No button was pressed: pasting an address starts its download by itself, despite the blank at
  // its end.
  await waitFor(() => expect(answers).toHaveLength(1))
  await answer(0, 'not found', 404)
  await screen.findByText(/HTTP 404/)
  await press('Cancel')
  act(openImportDialog)
  await screen.findByText(/OpenAPI/)
  // Whoever puts a text together imports it when it is whole.
  const [field] = screen.getAllByRole('textbox')
  // While the field holds text, a paste belongs to that text and starts no import, so "Half" must
  // not turn up below. Once the field is emptied, a paste imports again.
  fireEvent.change(field!, { target: { value: 'openapi: 3.2.0' } })
  paste(shop('Half'))
  fireEvent.change(field!, { target: { value: '' } })
  paste(shop('Pets'))
  // Twice by mistake.
  paste(shop('Pets'))
  // Had the repeated paste been imported as well, freeName would have called it "Pets 2.yaml".
  await waitFor(() => expect(names()).toEqual(['Pets.yaml']))
})

test('files that are dropped come in one import at a time, and what failed is told', async () => {
  const drop = (...files: File[]) =>
    fireEvent.drop(document.body, { dataTransfer: { types: ['Files'], files } })
  drop(new File([shop('A')], 'a.yaml'), new File(['no API'], 'b.txt'))
  // Comes while the first import is still running and is ignored, not queued: c.yaml is in neither
  // list below.
  drop(new File([shop('C')], 'c.yaml'))
  await screen.findByText(/b\.txt/)
  expect(names()).toEqual(['a.yaml'])
  drop(new File([shop('D')], 'a.yaml'))
  // The name is taken, so freeName splits "a.yaml" into "a" and ".yaml" and puts the number
  // between them.
  await waitFor(() => expect(names()).toEqual(['a.yaml', 'a 2.yaml']))
  // The store holds one notice at a time, so the success takes the place of the earlier failure.
  await waitFor(() => expect(screen.queryByText(/b\.txt/)).toBeNull())
})

test('what an import leaves to its user stays until it is chosen or closed, and files go where they are wanted', async () => {
  const files = [new File([shop('A')], 'a.yaml'), new File([shop('B')], 'b.yaml')]
  fireEvent.change(document.querySelector('input[type=file]')!, { target: { files } })
  await waitFor(() => expect(names()).toEqual(['a.yaml', 'b.yaml']))
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull())

  const environments = ['Local', 'Staging', 'Live'].map((id) => ({ id, name: id, url: `https://${id}.test` }))
  useVariablesStore.setState({ servers: environments, activeServerId: 'Live' })
  // Only from here on: the import above waits for real timeouts, and so does waitFor. Until real
  // timers return, the checks have to be synchronous.
  vi.useFakeTimers()
  const { report } = useImportNoticeStore.getState()
  const tell = (more: object) => act(() => report({ kind: 'success', text: 'It is here.', ...more }))
  const after = (ms: number) => act(() => vi.advanceTimersByTime(ms))
  tell({ environments })
  after(60_000)
  // "Live" is already the active environment, so it is not offered. The other choices are still
  // there after a minute.
  expect(screen.queryByText('Use “Live”')).toBeNull()
  fireEvent.click(screen.getByText('Use “Staging”'))
  expect(useVariablesStore.getState().activeServerId).toBe('Staging')
  expect(screen.queryByText('It is here.')).toBeNull()
  tell({ warnings: ['No scripts.'] })
  after(60_000)
  fireEvent.click(screen.getByLabelText('Close'))
  expect(screen.queryByText('It is here.')).toBeNull()
  tell({})
  // With neither a choice nor a warning, the notice goes by itself within six seconds.
  after(6000)
  expect(screen.queryByText('It is here.')).toBeNull()
  // The findByText and waitFor calls below need real time to pass.
  vi.useRealTimers()

  const taken = vi.fn()
  render(
    <div data-takes-files>
      <p>Proto files</p>
      <input type="file" onChange={taken} />
    </div>,
  )
  // jsdom takes no list of files that a page has made.
  Object.defineProperty(document.querySelector('[data-takes-files] input')!, 'files', { writable: true })
  // Dropped on the label, not on the input: the marked element around both decides that the files
  // go to its own input.
  fireEvent.drop(screen.getByText('Proto files'), { dataTransfer: { types: ['Files'], files } })
  expect(taken).toHaveBeenCalledTimes(1)

  act(openImportDialog)
  fireEvent.click(await screen.findByText('Scan code to API'))
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull())
  expect(useCodeScanDialogOpenStore.getState().open).toBe(true)
  // Still the two from the start, so the files dropped on the marked element were not imported as
  // documents too.
  expect(names()).toHaveLength(2)
})
