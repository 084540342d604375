// @vitest-environment jsdom
import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { behaveAsApplication } from './own-window'

/**
 * What the stubbed actions were called with, each call as one string. It is shared by the tests
 * and emptied in place before each.
 */
const done: unknown[] = []
const note =
  (name: string) =>
  (...given: unknown[]) =>
    void done.push([name, ...given].join(' '))
/**
 * Takes the place of the browser's navigation object, so that a test can send navigate events
 * itself.
 */
const navigation = new EventTarget()

// Done once for all tests, since the listeners on the window are not removed again; a second call
// would handle each key twice.
beforeAll(() => {
  vi.stubGlobal('navigation', navigation)
  vi.stubGlobal('open', note('open'))
  behaveAsApplication({
    ...{ platform: 'linux', develop: false },
    ...{ quit: note('quit'), zoom: note('zoom'), toggleFullscreen: note('full screen') },
  })
  document.body.innerHTML = '<input><a href="https://web.test/a">Web</a><a href="#docs">Docs</a>'
})
beforeEach(() => void done.splice(0))

/** Whether the browser gets nothing of it. */
const isTaken = (event: Event, target: EventTarget = document.body) => !target.dispatchEvent(event)
/**
 * Without cancelable, preventDefault would have no effect and nothing would count as taken;
 * without bubbles, the listeners on the window would not hear an event sent to the body.
 */
const any = { bubbles: true, cancelable: true }

// Each row gives the key, whether its default is prevented, and the actions called. The platform
// is linux, so Ctrl is the command key, and a held F11 is taken without toggling again.
test.each<[KeyboardEventInit, boolean, string[]]>([
  [{ key: 'a' }, false, []],
  [{ key: 'F5' }, true, []],
  [{ key: 'r', ctrlKey: true }, true, []],
  [{ key: 'a', ctrlKey: true }, true, []],
  [{ key: 'I', code: 'KeyI', ctrlKey: true, shiftKey: true }, true, []],
  [{ key: 'q', ctrlKey: true }, true, ['quit']],
  [{ key: '+', ctrlKey: true }, true, ['zoom 1']],
  [{ key: 'F11' }, true, ['full screen']],
  [{ key: 'F11', repeat: true }, true, []],
])('of the key %j the browser is spared: %s', (key, taken, does) => {
  expect([isTaken(new KeyboardEvent('keydown', { ...any, ...key })), done]).toEqual([taken, does])
})

test('a field keeps the key that marks all of it', () => {
  const all = new KeyboardEvent('keydown', { ...any, key: 'a', ctrlKey: true })
  expect(isTaken(all, document.querySelector('input')!)).toBe(false)
})

test('no link opens a second window of ours, and none to the web takes the place of the application', () => {
  const [web, docs] = document.querySelectorAll('a')
  // A link of the page's own origin is followed by a plain click made in code, which has no middle
  // button and so passes through to this listener.
  docs!.addEventListener('click', () => done.push('followed'))
  for (const link of [web!, docs!])
    expect(isTaken(new MouseEvent('auxclick', { ...any, button: 1 }), link)).toBe(true)
  expect(done).toEqual(['open https://web.test/a _blank noopener', 'followed'])
})

test('a page that only loads anew is not asked whether it may close', () => {
  const close = () => isTaken(new Event('beforeunload', any), window)
  const go = (sameDocument: boolean) =>
    navigation.dispatchEvent(Object.assign(new Event('navigate'), { destination: { sameDocument } }))
  // Asked before any navigation, then after one within the document, then after one that leaves
  // it; only the last lets the page go unasked.
  const asked = [close()]
  for (const sameDocument of [true, false]) {
    go(sameDocument)
    asked.push(close())
  }
  expect(asked).toEqual([true, true, false])
})
