// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { MemoryRouter } from 'react-router'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { MockOptions, RunningMock } from '../../bridge/services/mock'
import { useDocumentStore } from '../../documents/use-document-store'
import { RouterAccess } from '../../platform/navigation'
import { i18nReady } from '../../platform/texts-ready'
import { followDocuments } from './follow-documents'
import MockToolBody from './mock-tool-body'

/** A host with its running mocks, which tells the page of every change. */
const host = vi.hoisted(() => {
  const state = {
    mocks: [] as RunningMock[],
    listeners: new Set<() => void>(),
    /** Why the next start fails. */
    failure: '',
    started: [] as MockOptions[],
    updated: [] as { text: string }[],
  }
  const mockApi = {
    onChanged: (listener: () => void) => {
      state.listeners.add(listener)
      return () => state.listeners.delete(listener)
    },
    list: async () => ({ success: true, mocks: [...state.mocks] }),
    requests: async () => ({ success: true, requests: [] }),
    async start(_: unknown, options: MockOptions) {
      state.started.push(options)
      const { failure } = state
      state.failure = ''
      if (failure) return { success: false, error: failure }
      const url = `http://127.0.0.1:${options.port ?? 4000 + state.mocks.length}`
      const { documentId = '', documentName = '' } = options
      const mock = { id: url, url, basePath: '', documentId, documentName, routes: [], requestCount: 0 }
      state.mocks.push(mock)
      return { success: true, mock }
    },
    async stop(id: string) {
      state.mocks = state.mocks.filter((mock) => mock.id !== id)
      return { success: true }
    },
    async update(_: string, spec: { text: string }) {
      state.updated.push(spec)
      return { success: true }
    },
  }
  Object.assign(globalThis, { mockApi })
  return state
})

vi.spyOn(Element.prototype, 'clientHeight', 'get').mockReturnValue(600)
const user = userEvent.setup()
const press = (name: string) => user.click(screen.getByRole('button', { name }))
const type = (label: string, value: string) =>
  fireEvent.change(screen.getByLabelText(label), { target: { value } })
const value = (title: string) =>
  `openapi: 3.1.0\ninfo: {title: ${title}}\npaths: {/pets: {get: {responses: {'200': {description: All}}}}}\n`

beforeEach(async () => {
  await i18nReady
  host.mocks = []
  const document = { id: 'shop', name: 'Shop', path: null, hash: null, dirty: false, closed: false }
  useDocumentStore.setState({
    documents: [{ ...document, value: value('Shop') }],
    activeId: 'shop',
    ready: true,
  })
  render(
    <MemoryRouter initialEntries={['/mock']}>
      <RouterAccess />
      <MockToolBody />
    </MemoryRouter>,
  )
})
afterEach(cleanup)

test('a mock that could not start keeps what was typed for it, and runs the second time until it is stopped', async () => {
  type('Port', '4321')
  await user.click(await screen.findByText(/^Simulate/))
  type('Status code for GET /pets', '503')
  // Half a text has no routes, and will have them again.
  const { update } = useDocumentStore.getState()
  act(() => update('shop', 'paths: ['))
  await waitFor(() => expect(screen.queryByText(/^Simulate/)).toBeNull())
  act(() => update('shop', value('Shop')))
  await screen.findByText(/^Simulate/)
  host.failure = 'Port 4321 is taken.'
  await press('Start mock')
  await screen.findByText('Port 4321 is taken.')
  type('Port', '4322')
  await press('Start mock')
  await screen.findByText('http://127.0.0.1:4322', { selector: 'bdi' })
  expect(screen.queryByText('Port 4321 is taken.')).toBeNull()
  expect(host.started.at(-1)).toMatchObject({ port: 4322, overrides: { 'GET /pets': { status: 503 } } })

  // Another window has started one, too.
  host.mocks.push({ ...host.mocks[0]!, id: 'other', url: 'http://127.0.0.1:5000' })
  act(() => {
    for (const tell of host.listeners) tell()
  })
  await screen.findByText('http://127.0.0.1:5000', { selector: 'bdi' })
  await user.click(screen.getAllByRole('button', { name: 'Stop' })[0]!)
  await waitFor(() => expect(screen.getAllByRole('button', { name: 'Stop' })).toHaveLength(1))
  expect(host.mocks.map(({ id }) => id)).toEqual(['other'])
})

test('a running mock answers what its document says, once the typing rests', async () => {
  await press('Start mock')
  await waitFor(() => expect(host.started.at(-1)).toMatchObject({ documentId: 'shop' }))
  followDocuments()
  for (const title of ['A', 'B', 'C']) act(() => useDocumentStore.getState().update('shop', value(title)))
  await waitFor(() => expect(host.updated).toEqual([{ text: value('C') }]))
})
