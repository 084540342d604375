// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'
import { appToaster } from '../ui-kit/app-toaster'
import { tellWhenLineIsDown, unlessLineBreaks } from './line-state'

test('the page says that its line is down for as long as it is, and nobody waits for an answer over it', async () => {
  let isDown = false
  const listeners = new Set<() => void>()
  const turn = (down: boolean) => {
    isDown = down
    for (const listener of listeners) listener()
  }
  vi.stubGlobal('lineApi', {
    isDown: () => isDown,
    onChange: (listener: () => void) => {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
  })
  let shown: string[] = []
  vi.spyOn(appToaster, 'create').mockImplementation(({ title }) => {
    shown.push(String(title))
    return String(title)
  })
  // The mocked `create` returns the title as the id, so dismissing by id removes the entry with
  // that title.
  vi.spyOn(appToaster, 'dismiss').mockImplementation((id) => {
    shown = shown.filter((title) => title !== id)
  })
  tellWhenLineIsDown()
  // This question is never answered, so only the broken line can settle the promise.
  const broken = unlessLineBreaks(() => new Promise(() => {}))
  // The second `true` comes without a recovery between: the old notice has to go before the new
  // one is shown, or there would be two.
  for (const down of [true, true, false, true]) {
    turn(down)
    expect(shown, `${down}`).toHaveLength(down ? 1 : 0)
  }
  const ask = vi.fn(async () => 'heard')
  expect([await broken, await unlessLineBreaks(ask), ask.mock.calls]).toEqual([undefined, undefined, []])
  turn(false)
  // The one listener left belongs to `tellWhenLineIsDown`; each question has removed its own once
  // it was settled.
  expect([await unlessLineBreaks(ask), shown, listeners.size]).toEqual(['heard', [], 1])
})
