/*
 * Runs `serveUpdates` on a test host while a stub stands in for the updater, so that only the
 * handlers, the timers and the shutdown step are at work. Both tests steer the stub through one
 * shared `state` object, which the handlers read anew at each request or check. The first follows
 * an install from the page's flush notice to the `exit` listener that would start the program
 * again; the second counts checks on a fake clock.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import type { UpdateState } from '../../bridge/services/auto-update'
import type { Host } from '../host'
import { hostForTests } from '../test/host-for-tests'
import { serveUpdates } from './serve-updates'

const state: Partial<UpdateState> = { status: 'ready', settings: {} as UpdateState['settings'] }
const [install, check, choose] = [vi.fn(async () => state), vi.fn(), vi.fn()]
// Vitest lifts this call above the imports. The fields read `state` and the mocks only when an
// `Updater` is constructed, by which time those constants are set.
vi.mock('./updater', () => ({
  Updater: class {
    state = state
    start = async () => {}
    end = async () => {}
    stayInUse = async () => {}
    install = install
    check = check
    choose = choose
  },
}))

/** Asks for the update from a page that says what it could not write. */
async function installFrom(host: Host, error?: string) {
  let answer: unknown
  const page = host.connect((message) => {
    if ('answer' in message) answer = message.answer
    if (!('event' in message)) return
    const { token } = message.payload as { token: string }
    void page.receive({ notice: 'chat-sessions:flushed', payload: { token, error } })
  })
  await page.receive({ id: 1, channel: 'auto-update:install', payload: undefined })
  page.leave()
  return answer
}

test('the program starts again only when it ends for an update, and never with something unwritten', async () => {
  // A listener left behind would start a process when the test run's own process exits, so those
  // added here are told apart and taken off.
  const before = process.listeners('exit')
  const starting = () => process.listeners('exit').filter((listener) => !before.includes(listener))
  onTestFinished(() => {
    for (const listener of starting()) process.off('exit', listener)
  })
  const { host, shell } = hostForTests()
  await serveUpdates(host)
  const refused = { success: false, error: 'The disk is full.' }
  expect(await installFrom(host, 'The disk is full.')).toEqual(refused)
  expect(install).not.toHaveBeenCalled()

  expect(await installFrom(host)).toBe(state)
  // Once closing has settled without a shutdown, the intent to restart is withdrawn; the shutdown
  // below must come after that.
  await shell.close.mock.results[0]!.value
  await host.shutdown()
  expect(starting(), 'its user has stayed, and quits in the evening').toEqual([])

  const next = hostForTests()
  await serveUpdates(next.host)
  // Here the shutdown runs inside `close`, while the intent to restart still holds.
  next.shell.close.mockImplementation(() => next.host.shutdown())
  await installFrom(next.host)
  await vi.waitFor(() => expect(starting()).toHaveLength(1))

  // Where nobody would start it again it runs on until somebody ends it.
  next.shell.close.mockClear()
  state.staysDown = true
  onTestFinished(() => void delete state.staysDown)
  await installFrom(next.host)
  expect(next.shell.close).not.toHaveBeenCalled()
})

test('the program looks for updates soon and then a few times a day, unless its user or a failure forbids it', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const { host, ask } = hostForTests()
  await serveUpdates(host)
  const checksIn = async (hours: number, more: Partial<UpdateState> = {}) => {
    check.mockClear()
    const settings = { autoCheckEnabled: true } as UpdateState['settings']
    Object.assign(state, { settings, error: undefined }, more)
    await vi.advanceTimersByTimeAsync(hours * 3_600_000)
    return check.mock.calls.length
  }
  expect(await checksIn(0.1)).toBe(1)
  // The clock goes from 0.1 to 24.1 hours, and the interval fires at 6, 12, 18 and 24.
  expect(await checksIn(24)).toBe(4)
  expect(await checksIn(24, { settings: { autoCheckEnabled: false } as UpdateState['settings'] })).toBe(0)
  expect(await checksIn(24, { error: { code: 'install_failed', retryable: true } })).toBe(0)
  expect(await checksIn(24, { error: { code: 'feed_unavailable', retryable: true } })).toBe(4)

  await ask('auto-update:set-auto-check', { enabled: false })
  await ask('auto-update:set-auto-download', { enabled: true })
  await ask('auto-update:set-channel', { channel: 'beta' })
  await ask('auto-update:skip-version', { version: '2.0.0' })
  expect(Object.assign({}, ...choose.mock.calls.flat())).toEqual({
    autoCheckEnabled: false,
    autoDownloadEnabled: true,
    channel: 'beta',
    skipped: '2.0.0',
  })
  await host.shutdown()
  // `checksIn` turns automatic checks on again, so zero shows that the timers are gone.
  expect(await checksIn(24)).toBe(0)
})
