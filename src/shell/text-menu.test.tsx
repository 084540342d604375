// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react'
import { afterEach, expect, test, vi } from 'vitest'
import '../locales/i18n'
import { TextMenu } from './text-menu'

afterEach(() => {
  cleanup()
  vi.unstubAllGlobals()
})

// Each row selects the whole field before the menu opens. A number field reports null for its
// selection, which counts as selected, so Copy stays enabled; a password's Copy is disabled
// although its text is selected.
test.each([
  ['text', true],
  ['number', true],
  ['password', false],
])('a modal dialog has the menu of its %s field, which copies: %s', async (type, copies) => {
  vi.stubGlobal('cloudHostingApi', {})
  let pressed = ''
  // Notes which element has the focus at the moment of the key press, so "v in Field" holds only
  // if the entry focused the field before it pressed.
  const press = (key: string) => {
    pressed = `${key} in ${document.activeElement!.ariaLabel ?? document.activeElement!.getAttribute('aria-label')}`
  }
  vi.stubGlobal('desktopApi', { platform: 'linux', press })
  render(
    <>
      <TextMenu />
      <div role="dialog" aria-modal="true">
        <input type={type} defaultValue="42" aria-label="Field" />
      </div>
    </>,
  )
  const field = screen.getByLabelText<HTMLInputElement>('Field')
  field.select()
  fireEvent.contextMenu(field)
  const copy = await screen.findByRole('menuitem', { name: 'Copy' })
  expect(screen.getByRole('dialog').contains(copy)).toBe(true)
  expect(copy.hasAttribute('data-disabled')).toBe(!copies)
  fireEvent.click(screen.getByRole('menuitem', { name: 'Paste' }))
  await waitFor(() => expect(pressed).toBe('v in Field'))
})
