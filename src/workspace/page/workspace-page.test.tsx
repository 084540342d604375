// @vitest-environment jsdom
import { act, render, screen } from '@testing-library/react'
import { type ReactNode, useState } from 'react'
import { MemoryRouter } from 'react-router'
import { expect, test, vi } from 'vitest'
import { documentRecords } from '../../documents/records/document-records'
import { useDocumentStore } from '../../documents/use-document-store'
import { i18nReady } from '../../platform/texts-ready'
import { WorkspacePage } from './workspace-page'

// The real layout hands its children a collapse button; here they are called with null, so the
// page's own choice of content is rendered without a frame.
vi.mock('../layout/main-layout', () => ({
  MainLayout: ({ children }: { children: (button: ReactNode) => ReactNode }) => children(null),
}))
/**
 * Counts mounts, not renders: the state initializer below takes a new number once for each mounted
 * view. A changed number thus proves that the key was replaced.
 */
const views = vi.hoisted(() => ({ count: 0 }))
vi.mock('./workspace-view', () => ({
  WorkspaceView({ documentId }: { documentId: string }) {
    const [number] = useState(() => ++views.count)
    return <output>{`${documentId}, view ${number}`}</output>
  },
}))

// jsdom keeps no marks.
Object.assign(performance, { getEntriesByName: () => [], mark: () => {} })

test('what is shown of a document belongs to its text: typing changes that, the disk begins anew', async () => {
  await i18nReady
  // There is no revision here, so the page falls back to 0 and the first key is 'shop:0'.
  const document = { name: 'API', value: 'a: 1', path: null, hash: null, dirty: false, closed: false }
  // The page shows a view only for documents whose records are filled, so both are filled
  // beforehand.
  await Promise.all(['shop', 'bank'].map((id) => documentRecords.fill(id)))
  await act(async () => {
    render(
      <MemoryRouter initialEntries={['/spec']}>
        <WorkspacePage />
      </MemoryRouter>,
    )
  })
  const shown = () => screen.queryAllByRole('status').map(({ textContent }) => textContent)
  const documents = ['shop', 'bank'].map((id) => ({ ...document, id }))
  await act(async () => useDocumentStore.setState({ documents, activeId: 'shop', ready: true }))
  // Read instead of assumed, so the later numbers are relative to the first view.
  const first = views.count
  expect(shown()).toContain(`shop, view ${first}`)
  await act(async () => useDocumentStore.getState().update('shop', 'a: 12'))
  expect(shown()).toContain(`shop, view ${first}`)
  // The new revision turns the key into 'shop:1' and mounts a second view. Going to the bank then
  // gives 'bank:1' and a third.
  await act(async () =>
    useDocumentStore.setState({ documents: documents.map((each) => ({ ...each, revision: 1 })) }),
  )
  expect(shown()).toContain(`shop, view ${first + 1}`)
  await act(async () => useDocumentStore.setState({ activeId: 'bank' }))
  expect(shown()).toContain(`bank, view ${first + 2}`)
})
