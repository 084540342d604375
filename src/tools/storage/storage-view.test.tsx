// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { useDocumentStore } from '../../documents/use-document-store'
import { useBottomPanelStore } from '../../platform/panels/bottom-panel-store'
import { i18nReady } from '../../platform/texts-ready'
import { KeepAlive } from '../../ui-kit/keep-alive'
import { StorageView } from './storage-view'

test('the list of files is read anew for whoever comes back, and each button opens its own', async () => {
  await i18nReady
  const files = ['shop', 'gone', 'bank'].map((id) => {
    // Only `gone` lacks its file, though it has a size like the others.
    return { id, name: id, path: `/apis/${id}.yaml`, sizeBytes: 2048, exists: id !== 'gone' }
  })
  const record = { hash: null, value: '', dirty: false, closed: false }
  // The store holds the same documents as the storage answer, so that the buttons can find them by
  // id.
  useDocumentStore.setState({ documents: files.map((file) => ({ ...file, ...record })) })
  const info = {
    workspaceYaml: { path: '/home/workspace.yaml', sizeBytes: 10 },
    documents: files,
    personalFiles: [{ key: 'records', exists: true, path: '/home/records', sizeBytes: 4096 }],
    totalBytes: 1024 * 1024,
  }
  // Read at each call of the stub below, so clearing it later turns the next answer into a
  // success.
  let problem: string | undefined = 'The disk is away.'
  const revealDocument = vi.fn(async () => ({ success: true }))
  vi.stubGlobal('cloudHostingApi', {})
  vi.stubGlobal('workspaceApi', {
    getStorageInfo: async () => (problem ? { success: false, error: problem } : { success: true, ...info }),
    revealDocument,
    locateDocument: async (id: string) => ({ success: true, dir: `/apis/of ${id}` }),
  })
  // `KeepAlive` keeps the view mounted while hidden, so its error outlasts the hiding and has to
  // be cleared by a new answer.
  const view = (visible: boolean) => (
    <KeepAlive visible={visible}>
      <StorageView />
    </KeepAlive>
  )
  const { rerender } = render(view(true))
  await screen.findByText('The disk is away.')
  problem = undefined
  // Hiding and showing again changes the visibility, which is what makes the view ask once more.
  rerender(view(false))
  rerender(view(true))
  await screen.findByText(/^Total on disk: 1\b/)
  expect(screen.queryByText('The disk is away.')).toBeNull()
  const show = screen.getAllByLabelText<HTMLButtonElement>('Show file in folder')
  // The buttons come in the order of the documents: shop, gone, bank. The missing file in the
  // middle has its button disabled.
  expect(show.map(({ disabled }) => disabled)).toEqual([false, true, false])
  fireEvent.click(show[2]!)
  // Index 2 must lead to `bank`; a mix-up of rows would pass another id.
  await waitFor(() => expect(revealDocument).toHaveBeenCalledWith('bank'))
  screen.getByText('gone (file missing)')
  fireEvent.click(screen.getAllByLabelText('Open in terminal')[2]!)
  // Reads the store at each try, since the command arrives only after the folder has been located.
  const command = () => useBottomPanelStore.getState().pendingCommand?.text
  await waitFor(() => expect(command()).toContain('/apis/of bank'))
  cleanup()
})
