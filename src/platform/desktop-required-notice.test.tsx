// @vitest-environment jsdom
import { cleanup, render, screen } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, expect, test, vi } from 'vitest'
import '../locales/i18n'
import { DesktopRequiredNotice, type DesktopRequiredNoticeProps } from './desktop-required-notice'

// Vitest lifts this above the imports, so modules that read the package see this homepage from
// their first line.
vi.mock('../../package.json', () => ({ homepage: 'https://korrindal.test', config: {} }))

afterEach(cleanup)

// Each row holds a feature, the beginning of its English text and the page that its tutorial
// button opens.
test.each<[DesktopRequiredNoticeProps['feature'], string, string]>([
  ['import', 'cURL and Postman import runs', 'introduction'],
  ['proxy', 'System proxy requires', 'settings'],
  ['certificates', 'Custom certificates are only', 'settings'],
  ['oauth2', 'Token flows run', 'debug'],
  ['terminal', 'The integrated terminal runs', 'introduction'],
  ['database', 'Connecting to live MySQL', 'data-model'],
  ['mock', 'Mock servers run', 'mock-server'],
  ['quality', 'Open the Korrindal desktop app', 'code-quality'],
  ['codeScan', 'Scanning a codebase', 'code-to-openapi'],
  ['devMcp', 'Automatic editor registration', 'coding-agent'],
  ['localVerify', 'Local verification runs', 'contract-example'],
])('%s says why and where to read on', async (feature, text, page) => {
  // The mock opens no window and records the address for the check below.
  const open = vi.spyOn(window, 'open').mockReturnValue(null)
  render(<DesktopRequiredNotice feature={feature} />)
  // `textContent` joins title and text without a space, so this also proves that the text comes
  // right after the title.
  expect(screen.getByRole('status').textContent).toContain(`Available in the desktop app${text}`)
  await userEvent.click(screen.getByRole('button', { name: 'View tutorial' }))
  // Just the path is compared, so the site and a query may differ.
  expect(new URL(String(open.mock.lastCall?.[0])).pathname).toBe(`/docs/client/${page}/`)
})
