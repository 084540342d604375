import { expect, test, vi } from 'vitest'
import type { SessionEvent } from '../../../bridge/services/session'
import { linkToHost } from './host-link'

test('a run hears of its own connection alone, and ends it at the host', () => {
  let tell = (_: object) => {}
  const close = vi.fn(async () => {})
  const onEvent = (listener: typeof tell) => {
    tell = listener
    return () => (tell = () => {})
  }
  const ends: (() => void)[] = []
  const ending = new AbortController()
  const [push, setState, forget] = [vi.fn(), vi.fn(), vi.fn()]
  const sending = {
    run: { onEnd: (end: () => void) => ends.push(end), signal: ending.signal },
    store: { setState },
    events: { push },
    reply: { take: vi.fn(), forget },
    context: { protocol: 'websocket' },
  }
  const link = linkToHost(sending as never, { close, onEvent } as never)
  const event = (sessionId: string, more: Partial<SessionEvent> = {}) =>
    tell({ sessionId, seq: 1, at: 1, direction: 'in', kind: 'text', data: 'hello', ...more })
  event('of another tab')
  event('of another tab', { state: 'closed' })
  expect([push.mock.calls.length, link.hasEnded]).toEqual([0, false])
  event(link.id)
  event(link.id, { kind: 'close', state: 'error' })
  expect([push.mock.calls.length, link.hasEnded]).toEqual([2, true])
  expect(setState).toHaveBeenCalledExactlyOnceWith({ connected: false, running: false, state: 'error' })
  ending.abort()
  for (const end of ends) end()
  event(link.id)
  expect([push.mock.calls.length, close.mock.calls]).toEqual([2, [[link.id]]])
})
