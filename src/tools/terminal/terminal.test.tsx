// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen, waitFor, within } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { MemoryRouter } from 'react-router'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { useBottomPanelStore } from '../../platform/panels/bottom-panel-store'
import { i18nReady } from '../../platform/texts-ready'
import { Terminal } from './terminal'
import { TerminalMenu } from './terminal-menu'

/** A host with a shell that notes what happens to it. */
const host = vi.hoisted(() => {
  const state = {
    /** Since the terminal was opened. */
    done: [] as string[],
    cannotStart: false,
    // Replaced by `onExit` below with the listener of the terminal that was mounted last; a test
    // ends the shell by calling it.
    exit: (_: { code?: number }) => {},
  }
  // Shared by `start` and `restart`. A refusal is an answer here and not a rejection, so it takes
  // the path that prints `error`.
  const start = async () => (state.cannotStart ? { started: false, error: 'No shell.' } : { started: true })
  const note = (what: string) => void state.done.push(what)
  const terminalApi = {
    start,
    async restart() {
      // Noted before the outcome is known, so a restart that is refused counts in `done` too.
      note('restart')
      return start()
    },
    write: async (data: string) => note(`write ${data}`),
    async run(command: string) {
      note(`run ${command}`)
      return command === 'vi' ? {} : { busyWith: command === 'blocked' ? 'vi' : undefined }
    },
    resize: async () => {},
    onData: () => () => {},
    onExit(tell: typeof state.exit) {
      state.exit = tell
      return () => {}
    },
  }
  // The terminal reads `window.terminalApi` as soon as it mounts. Inside `vi.hoisted` this runs
  // ahead of the imports, so the host is there before they are evaluated.
  Object.assign(globalThis, { terminalApi })
  return state
})
/** The emulator draws on a canvas; what is typed into it and what it is told to show is all that matters here. */
const emulator = vi.hoisted(() => ({ shown: '', type: (_: string) => {} }))
// Offers the members that `openEmulator` touches, and no drawing.
vi.mock('@xterm/xterm', () => ({
  Terminal: class {
    unicode = {}
    options = {}
    modes = {}
    #onKey = () => {}
    textarea = document.createElement('textarea')
    /**
     * One element plays both parts: `openEmulator` may listen for the context menu on it, and the
     * terminal looks for a textarea inside its frame to name and focus.
     */
    element = this.textarea
    open = (frame: HTMLElement) => frame.append(this.textarea)
    loadAddon() {}
    attachCustomKeyEventHandler() {}
    refresh() {}
    onKey(tell: () => void) {
      this.#onKey = tell
    }
    onData(tell: (data: string) => void) {
      emulator.type = (data) => {
        // The key is told before its data, and `openEmulator` depends on that order. `onKey` marks
        // the shell as typed into, and the data handler takes the mark back when the key was spent
        // on starting a new shell. The other way round, a new shell that failed at once would pass
        // for one that was used, and the panel would close over its message.
        this.#onKey()
        tell(data)
      }
    }
    write(text: string) {
      emulator.shown += text
    }
    dispose() {}
  },
}))
// Needs no methods: jsdom does no layout, so the frame's height is 0 and fitting stops before it
// asks for dimensions.
vi.mock('@xterm/addon-fit', () => ({ FitAddon: class {} }))
vi.mock('@xterm/addon-unicode11', () => ({ Unicode11Addon: class {} }))

// The terminal reads this before it takes the focus; true lets it go on as after a user's first
// action.
Object.assign(navigator, { userActivation: { hasBeenActive: true } })
const user = userEvent.setup()
/**
 * The getter itself and not its result, so that each `panel()` reads the state of that moment.
 */
const panel = useBottomPanelStore.getState

beforeEach(async () => {
  // The tests find things by their English texts, so these have to be loaded before the first
  // render.
  await i18nReady
  host.done = []
  emulator.shown = ''
  panel().openTab('terminal')
  render(
    <MemoryRouter>
      <Terminal />
    </MemoryRouter>,
  )
})
afterEach(cleanup)

test('the shell lives on while its panel is closed, and only one that has ended is begun anew', async () => {
  emulator.type('l')
  act(() => panel().setCollapsed(true))
  act(() => panel().setCollapsed(false))
  // `start` isn't noted, so a second shell would show here only as a "restart".
  expect(host.done).toEqual(['write l'])

  act(() => host.exit({ code: 0 }))
  // Code 0 is no failure, whether or not somebody has typed, so the panel closes by itself.
  expect(panel().isCollapsed).toBe(true)
  act(() => panel().setCollapsed(false))
  act(() => panel().setCollapsed(true))
  act(() => panel().setCollapsed(false))
  // One restart for two openings: beginning anew clears the mark that the shell has ended, and the
  // second opening finds it cleared.
  expect(host.done).toEqual(['write l', 'restart'])
})

test('a shell that fails by itself says why, and the key that begins another is not typed into that', async () => {
  // Nothing was typed and the code isn't 0: both are needed for an exit to count as a failure and
  // leave the panel open.
  act(() => host.exit({ code: 127 }))
  expect(panel().isCollapsed).toBe(false)
  expect(emulator.shown).toMatch(/exited with code 127.*Press a key to start a new shell/s)
  host.cannotStart = true
  // This attempt is refused, which puts the terminal back into waiting for a key. The next "x"
  // therefore restarts again and isn't written.
  emulator.type('x')
  await waitFor(() => expect(emulator.shown).toContain('failed to start: No shell.'))
  host.cannotStart = false
  emulator.type('x')
  await waitFor(() => expect(host.done).toEqual(['restart', 'restart']))
  emulator.type('y')
  expect(host.done).toEqual(['restart', 'restart', 'write y'])
})

test('a command from elsewhere runs once; one that could not run never runs later', async () => {
  await act(async () => expect(await panel().requestTerminalCommand('npm test')).toBeUndefined())
  await act(async () => expect(await panel().requestTerminalCommand('blocked')).toContain('vi is running'))
  act(() => panel().setCollapsed(true))
  act(() => panel().setCollapsed(false))
  // The request is consumed before its command runs, so reopening the panel finds nothing to
  // repeat, not even for the one that was blocked.
  expect(panel().pendingCommand).toBeNull()
  expect(host.done).toEqual(['run npm test', 'run blocked'])
})

test('a command is kept at hand with Enter, and dropped with Escape', async () => {
  for (const [command, key] of [
    ['make', 'Enter'],
    ['make docs', 'Enter'],
    ['rm -rf build', 'Escape'],
  ] as const) {
    await user.click(screen.getByRole('button', { name: 'Add snippet' }))
    const field = screen.getByRole('textbox', { name: 'Add snippet' })
    await user.type(field, command)
    fireEvent.keyDown(field, { key })
    await waitFor(() => expect(screen.queryByRole('textbox', { name: 'Add snippet' })).toBeNull())
  }
  // A name given as a string has to match in full, so this finds neither "make docs" nor the copy
  // button, whose label is longer.
  await user.click(screen.getByRole('button', { name: 'make' }))
  expect(host.done).toEqual(['run make'])
  const row = screen.getByRole('button', { name: 'make' }).closest('li')!
  await user.click(within(row).getByRole('button', { name: 'Remove snippet' }))
  expect(screen.queryByRole('button', { name: 'make' })).toBeNull()
  screen.getByRole('button', { name: 'make docs' })
  expect(screen.queryByText('rm -rf build')).toBeNull()
})

test('the menu of the terminal copies what is marked there, and pastes what was copied', async () => {
  // `setup` puts a clipboard of its own in place of the browser's, which both the menu and this
  // test then use.
  const user = userEvent.setup()
  const paste = vi.fn()
  const close = vi.fn()
  const menu = (selected: string) => <TerminalMenu x={1} y={1} {...{ selected, paste, close }} />
  const { rerender } = render(menu('git status'))
  await user.click(await screen.findByRole('menuitem', { name: /^Copy/ }))
  expect(await navigator.clipboard.readText()).toBe('git status')
  expect(close).toHaveBeenCalled()
  // With nothing marked "Copy" is disabled, but the clipboard still holds "git status" from the
  // step before, and "Paste" has to deliver that.
  rerender(menu(''))
  await user.click(await screen.findByRole('menuitem', { name: /^Paste/ }))
  await waitFor(() => expect(paste).toHaveBeenCalledExactlyOnceWith('git status'))
})
