// @vitest-environment jsdom
import { expect, onTestFinished, test, vi } from 'vitest'
import type { DebugSessionStore } from '../debug-session-store'
import { createEventQueue } from './event-queue'

test('what arrives is shown once per frame, the newest of a flood, and nothing after it was given up', () => {
  const frames: FrameRequestCallback[] = []
  vi.stubGlobal('requestAnimationFrame', (run: FrameRequestCallback) => frames.push(run))
  vi.stubGlobal('cancelAnimationFrame', (frame: number) => delete frames[frame - 1])
  onTestFinished(() => void vi.unstubAllGlobals())
  const draw = () => {
    for (const run of frames.splice(0)) run?.(0)
  }
  let state = { settings: { maxEvents: 3 }, state: 'Connecting', messages: [], forgottenMessages: 0 }
  const setState = vi.fn((next: object) => {
    state = { ...state, ...next }
  })
  const store = { getState: () => state, setState } as unknown as DebugSessionStore
  const queue = createEventQueue(store)
  const seen = () => [state.messages.map(({ data }) => data), state.forgottenMessages, state.state]

  queue.push({ data: 'hello', direction: 'out' })
  expect(frames).toHaveLength(1)
  draw()
  expect(seen(), 'nobody has answered').toEqual([['hello'], 0, 'Connecting'])
  for (const data of ['1', '2', '3', '4', '5']) queue.push({ data })
  expect(frames, 'in one go').toHaveLength(1)
  draw()
  expect(seen()).toEqual([['3', '4', '5'], 3, 'Connected'])

  queue.push({ data: 'too late' })
  queue.drop()
  draw()
  expect(seen()).toEqual([['3', '4', '5'], 3, 'Connected'])
  queue.push({ data: 'next' })
  draw()
  expect(seen()).toEqual([['4', '5', 'next'], 4, 'Connected'])
})
