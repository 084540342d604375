// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import '../../locales/i18n'
import { DesktopTitleBar } from './desktop-title-bar'

test('a window that fills the screen has its buttons, each for what it says, and is named after its document', async () => {
  const [minimize, toggleMaximize, close] = [vi.fn(), vi.fn(), vi.fn()]
  let tell = (_: object) => {}
  const onWindowState = (listener: typeof tell) => {
    tell = listener
    return () => {}
  }
  // It answers late, and is no longer right then.
  let answer = (_: object) => {}
  // Keeps the promise open until the test settles it, so the event can come first.
  const getWindowState = () => new Promise((done) => (answer = done))
  // Buttons of its own are drawn on any platform but darwin, and only in full screen.
  vi.stubGlobal('desktopApi', {
    ...{ platform: 'linux', minimize, toggleMaximize, close, onWindowState, getWindowState },
  })
  render(<DesktopTitleBar title="Pets" dirty />)
  expect(document.title).toBe('• Pets – Korrindal')
  expect(screen.queryByLabelText('Close window')).toBeNull()
  act(() => tell({ maximized: false, fullscreen: true }))
  // The late answer says the window isn't full screen. If it won over the event, the buttons would
  // vanish and the clicks below would find nothing.
  await act(async () => answer({ maximized: false, fullscreen: false }))
  const calls = () => [minimize, toggleMaximize, close].map(({ mock }) => mock.calls.length)
  fireEvent.click(screen.getByLabelText('Minimize window'))
  expect(calls()).toEqual([1, 0, 0])
  fireEvent.click(screen.getByLabelText('Maximize window'))
  // Fires no click, only a double click that bubbles to the header, which ignores those from
  // buttons. The one on the title does count, so toggleMaximize stands at two: one click, one
  // double click.
  fireEvent.doubleClick(screen.getByLabelText('Close window'))
  fireEvent.doubleClick(screen.getByText(/^Pets/))
  expect(calls()).toEqual([1, 2, 0])
  fireEvent.click(screen.getByLabelText('Close window'))
  expect(calls()).toEqual([1, 2, 1])
  cleanup()
  vi.unstubAllGlobals()
})
