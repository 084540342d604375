// @vitest-environment jsdom
import { act, fireEvent, render, screen, waitFor } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { expect, test, vi } from 'vitest'
import { useDocumentStore } from '../../documents/use-document-store'
import { i18nReady } from '../../platform/texts-ready'
import { type RunHostRequest, useRunHostChooser } from './run-host-chooser'
import { RunHostDialog } from './run-host-dialog'

Element.prototype.scrollIntoView = () => {}

test('each run goes where its user says for that one, and none where nobody has said so', async () => {
  await i18nReady
  const user = userEvent.setup()
  const ask = (request: Partial<RunHostRequest>) => {
    let answer: Promise<string | null> | undefined
    act(() => {
      answer = useRunHostChooser.getState().choose({ options: [], initialUrl: '', ...request })
    })
    return { answer }
  }
  const address = () => screen.findByLabelText<HTMLInputElement>('Base URL for this run')
  const run = () => screen.getByRole<HTMLButtonElement>('button', { name: 'Run tests' })
  const isClosed = () => waitFor(() => expect(screen.queryByRole('dialog')).toBeNull())
  const { unmount } = render(<RunHostDialog />)

  const first = ask({ initialUrl: 'https://a.test' })
  await user.type(await address(), '/typed')
  // Another conversation asks meanwhile.
  const options = [{ id: 'live', name: 'Production', url: 'https://live.test' }]
  const second = ask({ options })
  expect(await first.answer).toBeNull()
  expect((await address()).value).toBe('')
  expect(run().disabled).toBe(true)
  await user.click(screen.getByRole('button', { name: /Choose a server/ }))
  await user.click(await screen.findByRole('menuitemradio', { name: /Production/ }))
  await screen.findByText(/^This is production/)
  // The password would stand in every report.
  fireEvent.change(await address(), { target: { value: 'https://ann:abc@b.test' } })
  expect(run().disabled).toBe(true)
  await user.clear(await address())
  await user.type(await address(), ' https://b.test/v1/ ')
  expect(screen.queryByText(/^This is production/)).toBeNull()
  await user.keyboard('{Enter}')
  expect(await second.answer).toBe('https://b.test/v1')
  await isClosed()

  const third = ask({ initialUrl: 'https://a.test' })
  await address()
  await user.click(screen.getByRole('button', { name: 'Cancel' }))
  expect(await third.answer).toBeNull()
  await isClosed()
  const last = ask({ initialUrl: 'https://a.test' })
  unmount()
  expect(await last.answer).toBeNull()
})

test('an address that is typed while a mock server starts is the one that counts', async () => {
  await i18nReady
  const user = userEvent.setup()
  const text = { value: 'openapi: 3.1.0\npaths: {/pets: {get: {}}}\n', path: null, hash: null }
  const shop = { id: 'shop', name: 'Shop', ...text, dirty: false, closed: false }
  useDocumentStore.setState({ documents: [shop], activeId: 'shop' })
  const mock = {
    id: '1',
    url: 'http://127.0.0.1:4000',
    basePath: '',
    documentId: 'shop',
    documentName: 'Shop',
  }
  let started = () => {}
  vi.stubGlobal('mockApi', {
    start: () => new Promise((resolve) => (started = () => resolve({ success: true, mock }))),
    list: async () => ({ success: true, mocks: [mock] }),
  })
  render(<RunHostDialog />)
  const ask = () =>
    act(() => void useRunHostChooser.getState().choose({ options: [], initialUrl: '', documentId: 'shop' }))
  const address = () => screen.findByLabelText<HTMLInputElement>('Base URL for this run')
  for (const typed of ['', 'https://mine.test']) {
    ask()
    await address()
    await user.click(await screen.findByRole('button', { name: 'Start mock server' }))
    await vi.waitFor(() => expect(started).toHaveProperty('length', 0))
    if (typed) await user.type(await address(), typed)
    await act(async () => started())
    await new Promise((resolve) => setTimeout(resolve, 50))
    expect((await address()).value).toBe(typed || mock.url)
  }
})
