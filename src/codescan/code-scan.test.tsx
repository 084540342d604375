// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen, within } from '@testing-library/react'
import { MemoryRouter, useLocation } from 'react-router'
import { afterEach, expect, test } from 'vitest'
import { useDocumentStore } from '../documents/use-document-store'
import { i18n } from '../locales/i18n'
import { useCodeScanDialogOpenStore } from '../platform/panels/code-scan-dialog-store'
import ScanIssueDialog from './marks/scan-issue-dialog'
import { useCodeScanRequest } from './use-code-scan-request'

// Unmounts what a test has rendered, so the next one finds no leftovers on the page.
afterEach(cleanup)

test('an address can ask for the code scan; the rest of its query stays', async () => {
  function Page() {
    useCodeScanRequest()
    const { pathname, search } = useLocation()
    return <output>{pathname + search}</output>
  }
  // An awaited `act` lets the hook's effect and the navigation it causes settle, so the checks
  // below see the final address and store.
  await act(async () => {
    render(
      <MemoryRouter initialEntries={['/spec?a=1&scan=code&b=2']}>
        <Page />
      </MemoryRouter>,
    )
  })
  // Only `scan=code` is taken out: `a=1` and `b=2` keep their values and their order.
  expect(screen.getByRole('status').textContent).toBe('/spec?a=1&b=2')
  expect(useCodeScanDialogOpenStore.getState().open).toBe(true)
})

test('an operation can be completed, whatever somebody has only begun in it', () => {
  // A null stands where a reader might expect an object or a list: a parameter, the request body,
  // a media type, a whole response and the gaps.
  const get = {
    summary: {},
    parameters: [null],
    requestBody: null,
    responses: { 200: { content: { 'application/json': null } }, 404: null },
    'x-korrindal-scan-review': { gaps: null },
  }
  const value = JSON.stringify({ openapi: '3.2.0', paths: { '/a': { get } } })
  const shop = { id: 'shop', name: 'Shop', value, path: null, hash: null, dirty: false, closed: false }
  useDocumentStore.setState({ documents: [shop], activeId: 'shop' })
  render(<ScanIssueDialog documentId="shop" path="/a" method="get" onClose={() => {}} />)

  const title = i18n.t('scanFlow.manualEdit')
  fireEvent.click(screen.getByRole('button', { name: title }))
  const sections = within(screen.getByRole('navigation', { name: title })).getAllByRole('button')
  // Opening the sections in turn draws them with those nulls, so one that reads into a null fails
  // here; `aria-current` shows that the click did switch.
  for (const section of sections) {
    fireEvent.click(section)
    expect(section.getAttribute('aria-current')).toBe('page')
  }
})
