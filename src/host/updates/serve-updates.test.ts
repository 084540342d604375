import { expect, onTestFinished, test, vi } from 'vitest'
import type { Host } from '../host'
import { hostForTests } from '../test/host-for-tests'
import { serveUpdates } from './serve-updates'

const state = { status: 'ready', settings: {} }
const install = vi.fn(async () => state)
vi.mock('./updater', () => ({
  Updater: class {
    state = state
    start = async () => {}
    end = async () => {}
    install = install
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
  await shell.close.mock.results[0]!.value
  await host.shutdown()
  expect(starting(), 'its user has stayed, and quits in the evening').toEqual([])

  const next = hostForTests()
  await serveUpdates(next.host)
  next.shell.close.mockImplementation(() => next.host.shutdown())
  await installFrom(next.host)
  await vi.waitFor(() => expect(starting()).toHaveLength(1))
})
