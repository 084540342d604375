// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, renderHook, screen, waitFor } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { useAiBackend } from '../../ai/ai-backend'
import { documentRecords } from '../../documents/records/document-records'
import { useDocumentStore } from '../../documents/use-document-store'
import { i18nReady } from '../../platform/texts-ready'
import type { DatabaseDesign } from '../core/design/database-design'
import type { DesignRequest } from './design-data-model'
import { DesignDialog } from './design-dialog'
import { runDesign, useDesignRuns } from './design-runs'
import { useDataModelDesignsStore } from './designs-store'
import { manualDesign } from './draft'
import { useAutomaticDesign } from './use-automatic-design'

/**
 * The parts of a request that the tests look at, with the two functions that settle its promise.
 */
interface Asked extends Pick<DesignRequest, 'signal' | 'currentDesign' | 'instructions'> {
  answer(design: DatabaseDesign): void
  fail(error: Error): void
}
/** What a model was asked for, oldest first. It answers when the test says so, wanted or not. */
const asked = vi.hoisted(() => [] as Asked[])
vi.mock('./design-data-model', () => ({
  designDataModel: (_: unknown, request: DesignRequest) =>
    new Promise((resolve, fail) => {
      asked.push({ ...request, answer: (design) => resolve({ design }), fail })
    }),
}))
/** Its user may have to connect one first. */
const modelConnected = vi.hoisted(() => vi.fn(async () => true))
// Only this function is replaced; the backend store of the same module stays real, as a test below
// sets it.
vi.mock('../../ai/ai-backend', async (original) => ({ ...(await original<object>()), modelConnected }))
// A plain text field passes on whole values, so a test can write broken JSON in one change.
vi.mock('../../editor', () => ({
  LazyCodeEditor: ({ value, onChange }: { value: string; onChange: (text: string) => void }) => (
    <textarea aria-label="JSON text" value={value} onChange={({ target }) => onChange(target.value)} />
  ),
}))

/**
 * Gives its name to every table, so that the first table is enough to tell which design was saved.
 */
const named = (name: string): DatabaseDesign => {
  const design = manualDesign(name)
  return { ...design, tables: design.tables.map((table) => ({ ...table, name })) }
}
const saved = () => useDataModelDesignsStore.getState().designs['shop:mysql']?.plan.tables[0]?.name

// The stores outlive a single test, so documents and designs are set anew. Texts must be loaded
// first because elements are found by their English labels.
beforeEach(async () => {
  await i18nReady
  // Emptied in place, since the mock keeps pushing to this same array.
  asked.length = 0
  const value = 'openapi: 3.1.0\npaths: {/pets: {get: {}}}\n'
  const shop = { id: 'shop', name: 'Shop', value, path: null, hash: null, dirty: false, closed: false }
  useDocumentStore.setState({ documents: [shop], activeId: 'shop' })
  useDataModelDesignsStore.setState({ designs: {} })
  await documentRecords.fill('shop')
})
afterEach(cleanup)

test('an edit of the document ends a design under way, which then says nothing about the next one', async () => {
  const state = () => {
    const { running, errors } = useDesignRuns.getState()
    return [running['shop:mysql']?.phase, errors['shop:mysql']]
  }
  const first = runDesign('shop', 'mysql')
  // The run awaits several steps before it asks, so the test waits for the request and not just
  // for the call.
  await vi.waitFor(() => expect(asked).toHaveLength(1))
  useDocumentStore.getState().update('shop', 'openapi: 3.1.0\npaths: {/cats: {get: {}}}\n')
  // Checked without any wait: the subscription stops the run within the update itself. An abort
  // leaves no error message.
  expect([asked[0]!.signal.aborted, ...state()]).toEqual([true, undefined, ''])
  const second = runDesign('shop', 'mysql')
  await vi.waitFor(() => expect(asked).toHaveLength(2))
  // The first run was stopped, so its answer must neither be saved nor clear the phase of the
  // second, which is still requesting.
  asked[0]!.answer(named('pets'))
  await first
  expect([saved(), ...state()]).toEqual([undefined, 'requesting', ''])
  asked[1]!.fail(new Error('Too busy.'))
  await second
  expect(state()).toEqual([undefined, 'Too busy.'])

  // A new run also clears the error that the second one left behind.
  const third = runDesign('shop', 'mysql')
  await vi.waitFor(() => expect(asked).toHaveLength(3))
  asked[2]!.answer(named('cats'))
  await third
  expect([saved(), ...state()]).toEqual(['cats', undefined, ''])
})

test('a design follows its document by itself once that rests, and asks for nothing that it has', async () => {
  // Must precede the hook, whose waiting would otherwise run on real time.
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  useAiBackend.setState({ backend: { kind: 'service' } })
  const { save, setAutomatic } = useDataModelDesignsStore.getState()
  // Saved with the very text of the document, so the design is up to date and nothing needs to be
  // asked.
  save('shop:mysql', named('pets'), useDocumentStore.getState().documents[0]!.value)
  setAutomatic('shop:mysql', true)
  renderHook(() => {
    const design = useDataModelDesignsStore(({ designs }) => designs['shop:mysql'])
    useAutomaticDesign('shop', 'mysql', design)
  })
  // Lets promises settle between the timers as well, since a run has several waits before its
  // request.
  const askedAfter = async (seconds: number) => {
    await act(() => vi.advanceTimersByTimeAsync(seconds * 1000))
    return asked.length
  }
  const edit = (name: string) =>
    act(() => useDocumentStore.getState().update('shop', `openapi: 3.1.0\npaths: {/${name}: {get: {}}}\n`))
  expect(await askedAfter(20), 'made for this text').toBe(0)
  // The second edit comes 5 seconds after the first and starts the wait again. At 10 seconds after
  // the first edit only 5 have passed since the second, so nothing is asked; 5 more bring the one
  // request.
  edit('cats')
  expect(await askedAfter(5)).toBe(0)
  edit('dogs')
  expect(await askedAfter(5), 'still being written').toBe(0)
  expect(await askedAfter(5)).toBe(1)
  // A failure leaves the saved design outdated, yet the text counts as sent. That is what keeps
  // the next minute quiet.
  await act(async () => asked[0]!.fail(new Error('Too busy.')))
  expect(await askedAfter(60), 'the same text again').toBe(1)
  // Switched off before the edit, so the new text alone must not bring a request.
  act(() => setAutomatic('shop:mysql', false))
  edit('birds')
  expect(await askedAfter(60), 'switched off').toBe(1)
})

const user = userEvent.setup()
/**
 * Waits for the button to appear, as some show up only after a step has finished.
 */
const click = async (name: string) => user.click(await screen.findByRole('button', { name }))
const table = () => screen.findByLabelText<HTMLInputElement>('Table')
const closed = vi.fn()
const open = (saved?: DatabaseDesign) =>
  render(
    <DesignDialog {...{ saved }} documentId="shop" dialect="mysql" onClose={closed} onApplied={() => {}} />,
  )

test('a draft is its user’s: no late answer takes its place, and it waits until it is saved', async () => {
  const { unmount } = open()
  let connect = (_: boolean) => {}
  const connected = new Promise<boolean>((resolve) => (connect = resolve))
  // Both clicks wait for the same promise, so the test decides when they go on. Later calls get
  // the default answer of the mock again.
  modelConnected.mockReturnValueOnce(connected).mockReturnValueOnce(connected)
  await user.type(await screen.findByLabelText(/^Requirements/), 'Few tables')
  await click('Design with AI')
  await click('Design with AI')
  await act(async () => connect(true))
  // Two clicks made before the connection was there end in a single request.
  await waitFor(() => expect(asked).toHaveLength(1))
  expect(asked[0]!.instructions).toBe('Few tables')
  // Two buttons bear this name while a request runs. The first one stops the request; the one in
  // the footer would close the dialog and drop the draft.
  await user.click(screen.getAllByRole('button', { name: 'Cancel' })[0]!)
  await click('Start manually')
  await user.clear(await table())
  await user.type(await table(), 'mine')
  // Arrives after the cancelling, when the user has already typed a name of their own.
  await act(async () => asked[0]!.answer(named('late')))
  expect((await table()).value).toBe('mine')

  // Escape only reports the closing. The test unmounts the dialog itself, and the draft has to be
  // there when it is opened again.
  await user.keyboard('{Escape}')
  expect(closed).toHaveBeenCalledOnce()
  unmount()
  open()
  expect((await table()).value).toBe('mine')
  await click('Use this design')
  expect(saved()).toBe('mine')
  // Saving has dropped the kept draft, and no saved design is passed in here, so the dialog offers
  // a manual start again.
  cleanup()
  open()
  await screen.findByRole('button', { name: 'Start manually' })
})

test('a draft can be written as text, and waits until that can be read', async () => {
  open()
  await click('Start manually')
  await user.click(screen.getByRole('radio', { name: 'JSON' }))
  const text = screen.getByLabelText<HTMLTextAreaElement>('JSON text')
  const write = (value: string) => fireEvent.change(text, { target: { value } })
  const use = () => screen.getByRole<HTMLButtonElement>('button', { name: 'Use this design' })
  // Its first 40 characters are JSON that breaks off: it can't be applied, but must stay in the
  // editor just as written.
  const whole = JSON.stringify(named('typed'))
  write(whole.slice(0, 40))
  await screen.findByRole('alert')
  expect(use().disabled).toBe(true)
  expect(text.value).toBe(whole.slice(0, 40))
  write(whole)
  // The check follows the text with a delay, so the button is waited for.
  await waitFor(() => expect(use().disabled).toBe(false))
  // This tab is open to the user again because the text now yields a design, and it shows the name
  // that was typed as JSON.
  await user.click(screen.getByRole('radio', { name: 'Tables' }))
  expect((await table()).value).toBe('typed')
  await click('Use this design')
  expect(saved()).toBe('typed')
})

test('a draft is used for the text that it was made for, and stays beside a design that was saved since', async () => {
  const { unmount } = open()
  await click('Start manually')
  await user.clear(await table())
  await user.type(await table(), 'mine')
  const use = () => screen.getByRole<HTMLButtonElement>('button', { name: 'Use this design' })
  expect(use().disabled).toBe(false)
  // The dialog stays open during this edit, so its draft now belongs to an earlier text and can't
  // be applied.
  act(() => useDocumentStore.getState().update('shop', 'openapi: 3.1.0\npaths: {/cats: {get: {}}}\n'))
  expect(use().disabled).toBe(true)
  unmount()
  // Opened with a design that the kept draft knows nothing of: the draft is shown first, and the
  // saved design replaces it only on request.
  open(named('saved'))
  expect((await table()).value).toBe('mine')
  await click('Begin with the saved design')
  expect((await table()).value).toBe('saved')
})
