/*
 * Checks how the window reacts to its browser, without starting one: `connect` hands out event
 * emitters that answer just enough for `AppWindow.open` to finish. The callbacks and a few
 * protocol commands write into one list, `told`, so a test emits an event and compares what
 * followed, in order.
 */
import { EventEmitter } from 'node:events'
import { beforeEach, expect, test, vi } from 'vitest'
import { hostForTests } from '../host/test/host-for-tests'
import { AppWindow, type AppWindowOptions } from './app-window'
import type { BrowserProcess } from './browser-process'

const { connect } = vi.hoisted(() => ({ connect: vi.fn() }))
vi.mock('puppeteer-core', () => ({ default: { connect } }))

const told: unknown[] = []
/**
 * Joins the name and the arguments with spaces: `note('gone, crashed:')` called with `false` adds
 * "gone, crashed: false".
 */
const note =
  (name: string) =>
  async (...given: unknown[]) =>
    void told.push([name, ...given].join(' '))

/** A browser that does nothing of itself. */
function playedBrowser() {
  const protocol = Object.assign(new EventEmitter(), {
    async send(method: string) {
      // Records only commands that decide something; those that merely set up the window, such as
      // `Fetch.enable`, would clutter every list.
      if (/^(?:Fetch\.(?:fail|continue)|Page\.reload)/.test(method)) told.push(method)
      // The window takes requests of the frame `main` for its own page, and those of any other id
      // for frames within it.
      return method === 'Page.getFrameTree' ? { frameTree: { frame: { id: 'main' } } } : {}
    },
  })
  const createCDPSession = async () => protocol
  const page = Object.assign(new EventEmitter(), { createCDPSession })
  const target = { page: async () => page, createCDPSession }
  const browser = Object.assign(new EventEmitter(), {
    waitForTarget: async () => target,
    target: () => target,
    close: note('browser closes'),
  })
  return { browser, page, protocol }
}

async function open() {
  const played = playedBrowser()
  connect.mockResolvedValue(played.browser)
  const options: AppWindowOptions = {
    place: undefined,
    folder: hostForTests().folder,
    openExternal: note('opened outside:'),
    onDownload: note('download'),
    hearOut: note('heard out'),
    onCloseAsked: note('close asked'),
    onGone: note('gone, crashed:'),
  }
  // `ended` must stay pending, since opening fails as soon as the process has ended.
  await AppWindow.open({ ended: new Promise(() => {}) } as unknown as BrowserProcess, options)
  return played
}
// Empties the list in place, because `note` keeps writing to this same array.
beforeEach(() => void told.splice(0))

test('pages of others open outside, and frames within a page may show them', async () => {
  const { protocol } = await open()
  const go = (frameId: string, url: string) =>
    protocol.emit('Fetch.requestPaused', { requestId: '1', frameId, request: { url } })
  go('main', 'http://korrindal.localhost/docs')
  // Begins with the application's address as text, but has another origin. It therefore leaves two
  // entries: opened outside, and its request failed.
  go('main', 'http://korrindal.localhost.evil.test/')
  go('preview', 'https://web.test/')
  expect(told).toEqual([
    'Fetch.continueRequest',
    'opened outside: http://korrindal.localhost.evil.test/',
    'Fetch.failRequest',
    'Fetch.continueRequest',
  ])
})

test('only the question of a page that closes means that somebody wants to close it', async () => {
  const { page } = await open()
  for (const type of ['alert', 'beforeunload'])
    page.emit('dialog', { type: () => type, dismiss: note(`${type} dismissed`) })
  // Two dismissals and one question to close. The question comes only after its dialog is
  // dismissed, hence the wait.
  await vi.waitFor(() => expect(told).toHaveLength(3))
  expect(told).toEqual(['alert dismissed', 'beforeunload dismissed', 'close asked'])
})

test('the last words of a closed page are heard before its browser goes', async () => {
  const { page, browser } = await open()
  page.emit('close')
  await vi.waitFor(() => expect(told).toEqual(['heard out', 'browser closes']))
  // The played browser doesn't disconnect when it is closed, so the test says so. The window then
  // hears out once more, which is why only the last entry is compared.
  browser.emit('disconnected')
  await vi.waitFor(() => expect(told.at(-1)).toBe('gone, crashed: false'))
})

test('a page that has crashed starts again, unless it just did', async () => {
  const { page } = await open()
  // The first crash reloads the page. The second follows at once, well within the ten seconds that
  // must lie between two crashes for another reload.
  for (let count = 0; count < 2; count++) page.emit('error', new Error('Page crashed!'))
  expect(told).toEqual(['Page.reload'])
})
