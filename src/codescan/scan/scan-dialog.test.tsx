// @vitest-environment jsdom
import { cleanup, render, screen, waitFor } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { useDocumentStore } from '../../documents/use-document-store'
import type { OpenApiDocument } from '../../openapi/document'
import { i18nReady } from '../../platform/texts-ready'
import type { ScanOperation, ScanResult } from '../model/records'
import { useLiveScan } from './live-scan'
import ScanDialog from './scan-dialog'

/**
 * The smallest result the dialog will import: it has operations and a valid document. Without gaps
 * and with an empty sidecar, no route is reported as partial, added or removed.
 */
const found = (...paths: string[]): ScanResult => ({
  project: {
    operations: paths.map((path): ScanOperation => {
      return { method: 'GET', path, parameters: [], responses: [], gaps: [], confidence: 'high' }
    }),
    components: [],
    unresolved: [],
  },
  report: { filesScanned: 1, frameworks: [], routesConfirmed: 1, routesPartial: 0, gaps: [] },
  sidecar: { routes: [] },
  document: documentOf(...paths),
  documentValid: true,
})
const documentOf = (...paths: string[]): OpenApiDocument => ({
  openapi: '3.1.0',
  info: { title: 'Shop', version: '1' },
  paths: Object.fromEntries(paths.map((path) => [path, { get: { responses: {} } }])),
})

vi.stubGlobal('CSS', { escape: String })
Element.prototype.scrollIntoView = () => {}
const user = userEvent.setup()
/**
 * Waits for the button to appear, so a press can directly follow a step that is still loading.
 */
const press = async (name: string) => user.click(await screen.findByRole('button', { name }))
const text = () => useDocumentStore.getState().documents[0]!.value
const onClose = vi.fn()

beforeEach(async () => {
  await i18nReady
  const shop = { id: 'shop', name: 'Shop', path: null, hash: null, dirty: false, closed: false }
  useDocumentStore.setState({
    documents: [{ ...shop, value: JSON.stringify(documentOf('/pets')) }],
    activeId: 'shop',
  })
})
afterEach(cleanup)

test('what was typed while a scan is brought in stays, and so does the result until that has worked', async () => {
  const typed = JSON.stringify(documentOf('/pets', '/typed'))
  // Typing is simulated inside the merge, after the update has begun. On the first call the text
  // is not yet the typed one and gets replaced; on the second it already is, so nothing changes
  // underway and the update can go through.
  window.codeScanApi = {
    merge: async (_: unknown, document: OpenApiDocument) => {
      if (text() !== typed) useDocumentStore.getState().update('shop', typed)
      return {
        success: true,
        document: { ...document, ...documentOf('/pets', '/typed', '/new') },
        differences: {},
      }
    },
    writeSidecar: async () => ({ success: true }),
  } as unknown as typeof window.codeScanApi
  // The state is set directly, which skips the scan itself. The text at the start has no paths and
  // so already differs from the open document.
  useLiveScan.setState({
    step: 'result',
    root: '/shop',
    result: found('/pets', '/new'),
    start: { documentId: 'shop', text: JSON.stringify(documentOf()), moved: 0 },
  })
  render(<ScanDialog open onClose={onClose} />)
  await press('Update current specification')
  await screen.findByText(/^The document changed while the scan was running/)
  // The refused update must neither overwrite what was typed nor close the dialog, or there would
  // be no second try.
  expect(text()).toBe(typed)
  expect(onClose).not.toHaveBeenCalled()

  await press('Update current specification')
  await waitFor(() => expect(onClose).toHaveBeenCalled())
  expect(Object.keys(JSON.parse(text()).paths)).toEqual(['/pets', '/typed', '/new'])
  // Closing after a successful import also ends the scan, so the store is back at its first step
  // without a result.
  expect(useLiveScan.getState()).toMatchObject({ step: 'intro', result: undefined })
})

test('what people have completed of a scan is given up only by their word', async () => {
  // A filled `before` is what makes the dialog ask first; without it, the change of folder would
  // happen at once.
  useLiveScan.setState({ step: 'result', root: '/shop', result: found('/pets'), before: documentOf('/pets') })
  render(<ScanDialog open onClose={onClose} />)
  // The order matters: cancelling leaves the result in place for the second round, while
  // discarding leaves that step for good.
  for (const [answer, step] of [
    ['Cancel', 'result'],
    ['Discard changes', 'intro'],
  ] as const) {
    await press('Change folder')
    expect(useLiveScan.getState().step).toBe('result')
    await press(answer)
    await waitFor(() => expect(useLiveScan.getState().step).toBe(step))
  }
})
