// @vitest-environment jsdom
import { act, render, screen, waitFor } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { expect, test, vi } from 'vitest'
import { useBottomPanelStore } from '../../platform/panels/bottom-panel-store'
import { useCiGuideStore } from '../../platform/panels/ci-guide-store'
import { i18nReady } from '../../platform/texts-ready'
import { CiGuideDialog } from './ci-guide-dialog'

/**
 * Vitest moves vi.mock above the imports, so the function it uses has to be hoisted as well.
 */
const download = vi.hoisted(() => vi.fn())
// Both ways of saving share one mock, so the last call is that of whichever button was pressed
// last.
vi.mock('../../platform/files/download', () => ({ downloadText: download, downloadFrom: download }))

test('each service has its own file, which is copied and saved; the guide opens where it was left', async () => {
  await i18nReady
  vi.stubGlobal('workspaceApi', {})
  vi.stubGlobal('desktopApi', { platform: 'linux' })
  // The path given here has to turn up again in the command at the end of the test.
  vi.stubGlobal('terminalApi', { testProgram: async () => '/opt/specprobe.mjs' })
  const user = userEvent.setup()
  const press = async (name: string) => user.click(await screen.findByRole('button', { name }))
  const open = () => act(() => useCiGuideStore.getState().openGuide())
  render(<CiGuideDialog />)
  open()
  await user.click(await screen.findByRole('tab', { name: 'GitLab CI' }))
  await press('Copy')
  // The text on screen is the measure for both the clipboard and the saved file.
  const config = screen.getByRole('region', { name: '.gitlab-ci.yml' }).querySelector('pre')!.textContent
  expect(await navigator.clipboard.readText()).toBe(config)
  await press('Download file')
  expect(download).toHaveBeenLastCalledWith('.gitlab-ci.yml', config, expect.stringContaining('yaml'))
  await press('Download specprobe.mjs')
  // Here the source comes first and the file name second, while a saved text starts with its name.
  expect(download).toHaveBeenLastCalledWith('/specprobe/specprobe.mjs', 'specprobe.mjs')

  await user.keyboard('{Escape}')
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull())
  open()
  // The tab is not chosen again after reopening, so its selection must have outlasted the closed
  // dialog.
  expect((await screen.findByRole('tab', { name: 'GitLab CI' })).ariaSelected).toBe('true')
  await press('Verify in terminal')
  // Verifying closes the guide and leaves the command waiting in the store of the bottom panel.
  await waitFor(() => expect(useCiGuideStore.getState().open).toBe(false))
  expect(useBottomPanelStore.getState().pendingCommand?.text).toContain('/opt/specprobe.mjs')
})
