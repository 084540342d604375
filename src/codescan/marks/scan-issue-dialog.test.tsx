// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, expect, test } from 'vitest'
import { useDocumentStore } from '../../documents/use-document-store'
import { i18nReady } from '../../platform/texts-ready'
import { codeHost, route } from '../test/code-host'
import ScanIssueDialog from './scan-issue-dialog'

const path = '/pets'
/**
 * Lets the first test switch the host from failure to success between two clicks. The failing
 * answer carries the same reviews, so the error has to show even though there is data.
 */
let isBroken = true
window.codeScanApi = {
  findFolder: async () => ({ success: true, root: '/server' }),
  runReview: async () => ({
    ...(isBroken ? { success: false, error: 'Half of this code is missing.' } : { success: true }),
    project: { operations: [], components: [], unresolved: [] },
    gapReviews: [{ id: path, method: 'GET', path, gaps: [], request: { handlerSource: 'listPets()' } }],
  }),
} as unknown as typeof window.codeScanApi

const user = userEvent.setup()
const button = (name: string) => screen.getByRole<HTMLButtonElement>('button', { name })
/**
 * Reads the store anew on each call, so an expectation sees the text as it is at that moment.
 */
const value = () => useDocumentStore.getState().documents[0]!.value
/**
 * Closing unmounts everything, so a test can open the dialog again without finding each button
 * twice.
 */
const open = () =>
  render(<ScanIssueDialog documentId="shop" path={path} method="get" onClose={() => cleanup()} />)

afterEach(cleanup)

test('who vouches for an operation has seen it as it is now, with all that was typed', async () => {
  // The buttons are found by their English names, which must be loaded before the first render.
  await i18nReady
  const text = `paths: {${path}: {get: {summary: Pets}}}\nx-korrindal-scan: {root: server}\n`
  const shop = { id: 'shop', name: 'Shop', path: '/shop.yaml', hash: null, dirty: false, closed: false }
  useDocumentStore.setState({ documents: [{ ...shop, value: text }], activeId: 'shop' })
  open()
  // The first attempt ends in the error and leaves the button in place, so the same click can be
  // repeated.
  await user.click(button('Handler source'))
  await screen.findByText(/^Half/)
  isBroken = false
  await user.click(button('Handler source'))
  await screen.findByText('listPets()')
  expect(button('Confirm manually').disabled).toBe(true)
  await user.click(screen.getByRole('checkbox', { name: /^These findings/ }))
  // Edits that nobody has saved would be lost.
  await user.click(button('Edit this endpoint'))
  fireEvent.change(screen.getByLabelText('Summary'), { target: { value: 'Animals' } })
  // The checkbox is ticked by now, so only the unsaved edit can be what disables the button.
  expect(button('Confirm manually').disabled).toBe(true)
  await user.keyboard('{Escape}')
  await user.click(button('Discard changes'))

  // The operation becomes {summary: Pets, operationId: all}: same path and method, but no longer
  // what the open dialog has shown.
  const changed = text.replace('Pets}', 'Pets, operationId: all}')
  useDocumentStore.getState().update('shop', changed)
  await user.click(button('Confirm manually'))
  await screen.findByText(/changed/)
  // The refused confirmation has written nothing over the newer text.
  expect(value()).toBe(changed)

  cleanup()
  open()
  // What was found belongs to the operation as it was.
  expect(screen.queryByText('listPets()')).toBeNull()
  // The tick belonged to the closed dialog and has to be set again.
  await user.click(screen.getByRole('checkbox', { name: /^These findings/ }))
  await user.click(button('Confirm manually'))
  await waitFor(() => expect(value()).toContain('complete'))

  open()
  // No tick is needed in this direction.
  await user.click(button('Mark as needing review'))
  await waitFor(() => expect(value()).toContain('needs-review'))
})

test('what is still open of an operation is closed by its user and by a model, bit by bit', async () => {
  await i18nReady
  // The code has three routes and the document only two of them, which lets the test show that a
  // review of /pets leaves the others alone.
  const host = codeHost({ '/server': [route('/carts'), route(path), route('/users')] })
  // Answers the response but not the body, so one of the two gaps must remain.
  host.answer = () => ({ confidence: 'high', responseSchemas: { 200: { type: 'string' } } })
  const source = { file: 'pets.ts', line: 7 }
  const mark = { gaps: ['body-unknown', 'response-unknown'], status: 'needs-review', source }
  // Both paths get the same content, so /carts can later be compared with this object to prove
  // that it was not touched.
  const get = { summary: 'Pets', responses: {}, 'x-korrindal-scan-review': mark }
  const text = JSON.stringify({
    paths: { '/carts': { get }, [path]: { get } },
    'x-korrindal-scan': { root: 'server' },
  })
  const shop = { id: 'shop', name: 'Shop', path: '/shop.json', hash: null, dirty: false, closed: false }
  useDocumentStore.setState({ documents: [{ ...shop, value: text }], activeId: 'shop' })
  const paths = () => JSON.parse(value()).paths
  open()
  await user.click(button('Edit this endpoint'))
  fireEvent.change(screen.getByLabelText('Summary'), { target: { value: 'All pets' } })
  await user.click(button('Save edits for review'))
  // Saving edits changes the summary alone; the mark keeps both gaps and its status.
  await waitFor(() => expect(paths()[path].get).toEqual({ ...get, summary: 'All pets' }))

  open()
  await user.click(button('AI review'))
  await screen.findByRole('button', { name: 'Accept' })
  // Leaving the review before a decision must not use it up: the next click starts it again and
  // gets a proposal to accept.
  await user.click(button('Cancel'))
  await user.click(button('Discard changes'))
  await user.click(button('AI review'))
  await user.click(await screen.findByRole('button', { name: 'Accept' }))
  await user.click(button('Finalize and review spec'))
  // toMatchObject ignores further properties but compares arrays in full, so "response-unknown"
  // must be gone from the gaps.
  await waitFor(() =>
    expect(paths()[path].get).toMatchObject({
      summary: 'All pets',
      responses: { 200: { content: { 'application/json': { schema: { type: 'string' } } } } },
      'x-korrindal-scan-review': { gaps: ['body-unknown'], source },
    }),
  )
  expect(paths()['/carts'].get).toEqual(get)

  // A route that the model reports as not served is removed from the document once that is
  // accepted, and /carts is all that remains.
  host.answer = () => ({ confidence: 'high', served: false })
  open()
  await user.click(button('AI review'))
  await user.click(await screen.findByRole('button', { name: 'Accept' }))
  await user.click(button('Finalize and review spec'))
  await waitFor(() => expect(Object.keys(paths())).toEqual(['/carts']))
})
