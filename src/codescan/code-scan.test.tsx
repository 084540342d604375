// @vitest-environment jsdom
import { act, cleanup, render, screen } from '@testing-library/react'
import { MemoryRouter, useLocation } from 'react-router'
import { afterEach, expect, test } from 'vitest'
import { useCodeScanDialogOpenStore } from '../platform/panels/code-scan-dialog-store'
import { useCodeScanRequest } from './use-code-scan-request'

afterEach(cleanup)

test('an address can ask for the code scan; the rest of its query stays', async () => {
  function Page() {
    useCodeScanRequest()
    const { pathname, search } = useLocation()
    return <output>{pathname + search}</output>
  }
  await act(async () => {
    render(
      <MemoryRouter initialEntries={['/spec?a=1&scan=code&b=2']}>
        <Page />
      </MemoryRouter>,
    )
  })
  expect(screen.getByRole('status').textContent).toBe('/spec?a=1&b=2')
  expect(useCodeScanDialogOpenStore.getState().open).toBe(true)
})
