// @vitest-environment jsdom
import { render } from '@testing-library/react'
import type { ReactNode } from 'react'
import { beforeEach, expect, test, vi } from 'vitest'
import { defaultSettings } from '../settings/app-settings'
import { useAppSettingsStore } from '../settings/settings-store'
import { effectiveShortcuts, findShortcutConflicts } from './catalogue'
import { comboFromEvent, formatShortcut } from './combo'
import { ShortcutProvider } from './shortcut-provider'
import { type ShortcutHandler, setShortcutRecording, stayBehindDialog, useShortcut } from './use-shortcut'

/**
 * Goes out on the body, so the provider's capturing listener on window sees it on the way down. It
 * has to be cancelable, or defaultPrevented would stay false whatever the shortcuts do.
 */
const press = (init: KeyboardEventInit) => {
  const event = new KeyboardEvent('keydown', { bubbles: true, cancelable: true, ...init })
  document.body.dispatchEvent(event)
  return event
}
/**
 * Hands the event straight to the listener, without window.navigation, which the provider treats
 * as optional. stayBehindDialog ignores what isn't a cancelable traversal, so both properties are
 * needed.
 */
const goBack = () => {
  const event = Object.assign(new Event('navigate', { cancelable: true }), { navigationType: 'traverse' })
  stayBehindDialog(event as NavigateEvent)
  return event
}
/**
 * Replaces all overrides at once: what an earlier call bound falls back to its default.
 */
const bind = (shortcuts: Record<string, string>) =>
  useAppSettingsStore.setState({ settings: { ...defaultSettings, shortcuts } })

interface ScreenProps {
  action: string
  handler: ShortcutHandler
  children?: ReactNode
}
/**
 * Returning its children lets one screen hold another, which is how the order of turns is tested
 * below.
 */
function Screen({ action, handler, children }: ScreenProps) {
  useShortcut(action, handler)
  return children
}

// The settings store outlives a test, so overrides left by one would change the keys of the next.
beforeEach(() => bind({}))

// A Cyrillic letter gives way to the Latin one at its code, while "ö" stays although its code is
// Comma. Control counts as mod only where the platform isn't a Mac; a modifier alone makes no
// combination.
test.each([
  [{ key: 'N', ctrlKey: true }, 'mod+n'],
  [{ key: 'n', metaKey: true }, 'mod+n'],
  [{ key: 'F', ctrlKey: true, shiftKey: true }, 'mod+shift+f'],
  [{ key: 'ArrowRight', ctrlKey: true, altKey: true }, 'mod+alt+arrowright'],
  [{ key: 'ы', code: 'KeyS', ctrlKey: true }, 'mod+s'],
  [{ key: 'б', code: 'Comma', ctrlKey: true }, 'mod+,'],
  [{ key: 'ö', code: 'Comma', ctrlKey: true }, 'mod+ö'],
  [{ key: ' ', altKey: true }, 'alt+space'],
  [{ key: 'Control', ctrlKey: true }, null],
])('pressing %j makes %s', (keys, combo) => {
  expect(comboFromEvent(new KeyboardEvent('keydown', keys))).toBe(combo)
})

// Passing the platform in checks both forms on one machine. Escape has no sign in either table, so
// it is only capitalized. An empty combination splits into one empty part, which must be filtered
// out before its first letter is read.
test.each([
  ['mod+shift+f', '⌘⇧F', 'Ctrl+Shift+F'],
  ['mod+alt+arrowright', '⌘⌥→', 'Ctrl+Alt+→'],
  ['mod+,', '⌘,', 'Ctrl+,'],
  ['escape', 'Escape', 'Escape'],
  ['', '', ''],
])('%s is shown as %s or %s', (combo, mac, other) => {
  expect([formatShortcut(combo, true), formatShortcut(combo, false)]).toEqual([mac, other])
})

test('actions with the same keys know of each other', () => {
  // An id that no action has is never reported, though it holds the same keys. Actions without
  // keys don't conflict with each other either.
  const shortcuts = effectiveShortcuts({ 'tab.close': 'mod+n', 'file.save': '', 'no.such': 'mod+n' })
  expect(findShortcutConflicts(shortcuts, 'mod+n', 'tab.close')).toEqual(['file.newRequest'])
  expect(findShortcutConflicts(shortcuts, '', 'file.save')).toEqual([])
})

test('the newest screen is asked first and passes on what it does not take', () => {
  const page = vi.fn(() => true)
  const dialog = vi.fn<ShortcutHandler>(() => true)
  // React runs the inner screen's effect first, so the dialog registers before the page. Sorting
  // by the turn counted while drawing still puts the dialog last, and the last is asked first.
  render(
    <ShortcutProvider>
      <Screen action="view.settings" handler={page}>
        <Screen action="view.settings" handler={dialog} />
      </Screen>
    </ShortcutProvider>,
  )
  expect(press({ key: ',', ctrlKey: true }).defaultPrevented).toBe(true)
  expect([page, dialog].map((handler) => handler.mock.calls.length)).toEqual([0, 1])

  // Truthy, but not true itself: only a strict true takes the key, so the page is asked next.
  dialog.mockReturnValue('handled?')
  press({ key: ',', ctrlKey: true })
  expect(page).toHaveBeenCalledTimes(1)

  page.mockReturnValue(false)
  expect(press({ key: ',', ctrlKey: true }).defaultPrevented).toBe(false)
})

test('behind an open dialog nothing is opened or closed', () => {
  const create = vi.fn(() => true)
  const save = vi.fn(() => true)
  const { unmount } = render(
    <ShortcutProvider>
      <Screen action="file.newRequest" handler={create} />
      <Screen action="file.save" handler={save} />
      <div role="dialog" aria-modal="true" data-state="open" />
    </ShortcutProvider>,
  )
  // Both presses are prevented, for different reasons: Ctrl+N is swallowed before any handler is
  // asked, while saving is allowed over dialogs and its handler takes the key.
  for (const key of ['n', 's']) expect(press({ key, ctrlKey: true }).defaultPrevented).toBe(true)
  expect([create, save].map(({ mock }) => mock.calls.length)).toEqual([0, 1])
  expect(goBack().defaultPrevented).toBe(true)
  // Takes the dialog's element out of the page too, so going back is free again.
  unmount()
  expect(goBack().defaultPrevented).toBe(false)
})

test('only the first action bound to the keys fires, once per press, and not while keys are recorded', () => {
  const create = vi.fn(() => true)
  const close = vi.fn(() => true)
  // Now both actions have Ctrl+N. The dispatcher takes the first match in the catalogue's order,
  // whichever screen was mounted last.
  bind({ 'tab.close': 'mod+n' })
  const { unmount } = render(
    <ShortcutProvider>
      <Screen action="file.newRequest" handler={create} />
      <Screen action="tab.close" handler={close} />
    </ShortcutProvider>,
  )
  press({ key: 'n', ctrlKey: true })
  press({ key: 'n', ctrlKey: true, repeat: true })
  // Recording is a flag of the module, not of a component, so it has to be switched off again or
  // later presses would do nothing.
  setShortcutRecording(true)
  press({ key: 'n', ctrlKey: true })
  setShortcutRecording(false)
  expect(create).toHaveBeenCalledTimes(1)

  // Takes effect without drawing anew, as the dispatcher reads the settings at each press.
  bind({ 'file.newRequest': 'mod+k' })
  press({ key: 'k', ctrlKey: true })
  expect(create).toHaveBeenCalledTimes(2)
  expect(close).not.toHaveBeenCalled()

  unmount()
  expect(press({ key: 'k', ctrlKey: true }).defaultPrevented).toBe(false)
})
