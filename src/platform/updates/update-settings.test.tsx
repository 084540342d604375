// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react'
import { afterEach, expect, test, vi } from 'vitest'
import type { UpdateAnswer, UpdateState } from '../../bridge/services/auto-update'
import '../../locales/i18n'
import { UpdateIndicator } from './update-indicator'
import { UpdateSettings } from './update-settings'

/**
 * The base of all states in these tests. Both switches and the channel have known values, so that
 * a changed setting can be told from an unchanged one.
 */
const idle: UpdateState = {
  status: 'idle',
  currentVersion: '1.0.0',
  settings: { autoCheckEnabled: true, autoDownloadEnabled: false, channel: 'stable' },
}

/** An updater whose answers come when the test says so. */
function fakeUpdater() {
  // Both are replaced by a promise's resolve function once getState or checkNow is called. Until
  // then they do nothing, so a test must render, or click, before it answers.
  let answerFirst = (_: UpdateState) => {}
  let answerCheck = (_: UpdateAnswer) => {}
  const listeners = new Set<(state: UpdateState) => void>()
  const api = {
    getState: () => new Promise<UpdateState>((resolve) => (answerFirst = resolve)),
    checkNow: vi.fn(() => new Promise<UpdateAnswer>((resolve) => (answerCheck = resolve))),
    onStateChanged(listener: (state: UpdateState) => void) {
      listeners.add(listener)
      // Returns the unsubscribe function that the hook calls on unmount, which lets a test count
      // the listeners left behind.
      return () => listeners.delete(listener)
    },
  }
  // The hook looks for the API when its effect runs, so the fake has to be on window before
  // anything is rendered.
  Object.assign(window, { autoUpdateApi: api })
  const push = (state: Partial<UpdateState>) =>
    act(() => {
      // Each push starts from idle again: fields of an earlier push, such as progress, don't carry
      // over.
      for (const listener of listeners) listener({ ...idle, ...state })
    })
  return {
    api,
    listeners,
    push,
    // The async act waits for the promise callbacks and the render they cause, so the next line
    // can already read the new text.
    first: (state: UpdateState) => act(async () => answerFirst(state)),
    check: (answer: UpdateAnswer) => act(async () => answerCheck(answer)),
  }
}

afterEach(() => {
  cleanup()
  // Removes the fake updater so that it doesn't reach into the next test.
  Reflect.deleteProperty(window, 'autoUpdateApi')
})

test('a state that was pushed is never replaced by an older answer', async () => {
  const { first, push, listeners } = fakeUpdater()
  const { unmount } = render(<UpdateSettings />)
  push({ status: 'available' })
  // The first answer arrives after the push and says idle. Had the hook accepted it, the text
  // would have gone blank.
  await first(idle)
  expect(screen.getByRole('status').textContent).toBe('Update available')
  unmount()
  expect(listeners.size).toBe(0)
})

test('two clicks send one check, and only its answer praises the version', async () => {
  const { api, first, check } = fakeUpdater()
  render(<UpdateSettings />)
  await first(idle)
  const button = screen.getByRole('button', { name: 'Check for updates' })
  // Idle stays wordless until the user has asked for a check; the first state alone is no such
  // answer.
  expect(screen.getByRole('status').textContent).toBe('')
  fireEvent.click(button)
  // The first check is still unanswered here, because checkNow resolves only through check(). The
  // second click therefore meets a command that is running.
  fireEvent.click(button)
  expect(api.checkNow).toHaveBeenCalledTimes(1)
  await check(idle)
  expect(screen.getByRole('status').textContent).toBe('You’re up to date.')
})

test('a refused command is an error, and the state stays', async () => {
  const { first, check } = fakeUpdater()
  render(<UpdateSettings />)
  await first(idle)
  fireEvent.click(screen.getByRole('button', { name: 'Check for updates' }))
  // An answer with a success field is treated as a refusal, so the hook sets its error and leaves
  // the idle state in place.
  await check({ success: false, error: 'no' })
  // Idle carries no error code, so the general failure text appears; the refusal's own message
  // "no" isn't shown.
  expect(screen.getByRole('alert').textContent).toBe('Something went wrong while checking for updates.')
  expect(screen.getByRole('button', { name: 'Check for updates' })).toBeDefined()
})

test('the title bar shows what is happening, and nothing while all is quiet', () => {
  const { push } = fakeUpdater()
  render(<UpdateIndicator />)
  const pill = () => screen.queryByRole('button')?.textContent
  push({})
  expect(pill()).toBeUndefined()
  // A percent beyond 100 shows that the pill clamps it: 150 has to read as 100%.
  const progress = { percent: 150, transferred: 0, total: 0, bytesPerSecond: 0, etaSeconds: 0 }
  push({ status: 'downloading', progress })
  expect(pill()).toBe('100%')
  push({ status: 'ready' })
  expect(pill()).toBe('Update ready')
})

test('each button and switch sends its own command, in the title bar as in the settings', async () => {
  // jsdom doesn't implement these methods on elements, so empty ones stand in.
  Element.prototype.scrollTo = () => {}
  Element.prototype.scrollIntoView = () => {}
  const { api, push } = fakeUpdater()
  // Commands answer with the state last pushed. The hook adopts each answer as its state, so any
  // other answer would move the interface on before the next step.
  let now = idle
  const become = (state: Partial<UpdateState>) => {
    now = { ...idle, ...state }
    push(state)
  }
  const sent: unknown[][] = []
  const commands = [
    'download',
    'install',
    'cancel',
    'setAutoCheck',
    'setAutoDownload',
    'setChannel',
    'checkNow',
  ]
  for (const name of commands) {
    const command = async (...values: unknown[]) => {
      // Arguments are recorded along with the name. A click event handed through to the API would
      // show up here and fail the comparison.
      sent.push([name, ...values])
      return now
    }
    // Overwrites the fake's pending checkNow as well, so that all commands here answer at once.
    Object.assign(api, { [name]: command })
  }
  const press = async (name: string) => {
    const button = await screen.findByText(name)
    await act(async () => void fireEvent.click(button))
  }
  const error = { code: 'network', retryable: true } as unknown as UpdateState['error']
  const steps = async (retry: string) => {
    become({ status: 'available' })
    await press('Download now')
    become({ status: 'downloading' })
    await press('Cancel download')
    become({ status: 'ready' })
    await press('Restart now')
    become({ status: 'error', error })
    await press(retry)
    // Emptying the list while reading it lets the second run start from zero. Flattening turns
    // [["download"], ["cancel"]] into plain names.
    return sent.splice(0).flat()
  }
  const expected = ['download', 'cancel', 'install', 'checkNow']
  render(<UpdateIndicator />)
  become({ status: 'available' })
  // The popover is opened once, and the steps then find the buttons of all four states inside it.
  fireEvent.click(screen.getByRole('button'))
  expect(await steps('Retry')).toEqual(expected)
  cleanup()

  render(<UpdateSettings />)
  // The settings have no separate retry button; after an error the ordinary check button does that
  // work.
  expect(await steps('Check for updates')).toEqual(expected)
  become({})
  for (const name of [
    'Check for updates automatically',
    'Download updates automatically',
    'Update channel',
  ]) {
    // Each click is awaited, because the hook drops a command sent while another is running. The
    // third label only opens the channel list and sends nothing yet.
    await act(async () => void fireEvent.click(screen.getByLabelText(name)))
  }
  fireEvent.click(await screen.findByText('Beta', { selector: '[role="option"] *' }))
  await act(async () => {})
  // Each value differs from idle: auto check was on, auto download off and the channel stable.
  expect(sent).toEqual([
    ['setAutoCheck', false],
    ['setAutoDownload', true],
    ['setChannel', 'beta'],
  ])
})
