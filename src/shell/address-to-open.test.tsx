// @vitest-environment jsdom
import { act, render, screen, waitFor } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { expect, test, vi } from 'vitest'
import { i18nReady } from '../platform/texts-ready'
import { AddressToOpen } from './address-to-open'

test('an address that can’t be opened is given to the user, the latest one', async () => {
  await i18nReady
  // Does nothing until the component subscribes in its effect; from then on it is the component's
  // own listener.
  let tell = (_: { url: string }) => {}
  vi.stubGlobal('shellApi', {
    onAddress(listener: typeof tell) {
      tell = listener
      return () => {}
    },
  })
  const tab = { location: { href: '' } }
  // The first call gets a tab, each later one null, as when a browser refuses: so the first
  // address opens, and the two in the loop end in the dialog.
  const open = vi
    .spyOn(window, 'open')
    .mockReturnValueOnce(tab as never)
    .mockReturnValue(null)
  // Also puts a clipboard stub in place, which the test reads below.
  const user = userEvent.setup()
  render(<AddressToOpen />)
  act(() => tell({ url: 'https://opened.test' }))
  expect(tab.location.href).toBe('https://opened.test')
  expect(screen.queryByRole('dialog')).toBeNull()
  for (const url of ['https://one.test', 'https://two.test']) {
    act(() => tell({ url }))
    await user.click(await screen.findByRole('button', { name: 'Copy' }))
    expect(await navigator.clipboard.readText()).toBe(url)
    expect(screen.getByRole('link').getAttribute('href')).toBe(url)
    await user.keyboard('{Escape}')
    await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull())
  }
  // One that opened and two that were refused.
  expect(open).toHaveBeenCalledTimes(3)
})
