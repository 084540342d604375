import { expect, onTestFinished, test, vi } from 'vitest'
import type { ToWindow } from './line'
import { lineOver } from './socket-line'

/** A line whose host sends as told; its long texts arrive when the test lets them. */
function openLine() {
  const socket = Object.assign(new EventTarget(), { bufferedAmount: 0, send: vi.fn(), close: vi.fn() })
  vi.stubGlobal('reportError', vi.fn())
  onTestFinished(() => void vi.unstubAllGlobals())
  const texts = new Map<string, PromiseWithResolvers<string>>()
  const textOf = (ticket: string) => {
    const text = texts.get(ticket) ?? withResolvers<string>()
    texts.set(ticket, text)
    return text
  }
  const say = (data: unknown) =>
    socket.dispatchEvent(new MessageEvent('message', { data: JSON.stringify(data) }))
  const line = lineOver({
    connect: () => socket as unknown as WebSocket,
    isHost: () => true,
    fetchTexts: (tickets) => Promise.all(tickets.map((ticket) => textOf(ticket).promise)),
    onEnded: () => {},
    onLost: () => {},
  })
  say({ heard: 0 })
  return {
    line,
    socket,
    textOf,
    say: (message: ToWindow) => say(message),
    sayLong: (tickets: string[], message: ToWindow) => say({ tickets, message: JSON.stringify(message) }),
  }
}

interface PromiseWithResolvers<Value> {
  promise: Promise<Value>
  resolve(value: Value): void
  reject(error: Error): void
}
function withResolvers<Value>(): PromiseWithResolvers<Value> {
  let settle!: Omit<PromiseWithResolvers<Value>, 'promise'>
  const promise = new Promise<Value>((resolve, reject) => {
    settle = { resolve, reject }
  })
  return { promise, ...settle }
}

const rest = () => new Promise((done) => setTimeout(done))

test('what comes after a long text waits for it: an older state of a file must not win', async () => {
  const { line, textOf, say, sayLong } = openLine()
  const heard: unknown[] = []
  line.listen('changed', (payload) => heard.push(payload))
  sayLong(['one'], { event: 'changed', payload: { id: 'one', value: 'one' } })
  sayLong(['two'], { event: 'changed', payload: { value: 'two' } })
  say({ event: 'changed', payload: 3 })
  textOf('two').resolve('second text')
  await rest()
  expect(heard).toEqual([])
  textOf('one').resolve('first text')
  await rest()
  expect(heard).toEqual([{ id: 'first text', value: 'first text' }, { value: 'second text' }, 3])
})

test('a text that does not arrive fails its request alone, and no ticket is taken for a text', async () => {
  const { line, textOf, say, sayLong } = openLine()
  const heard = vi.fn()
  line.listen('changed', heard)
  const [first, second] = [line.request('load', 1), line.request('load', 2)]
  const failed = expect(first).rejects.toThrow('lost')
  sayLong(['one'], { id: 1, answer: { value: 'one' } })
  sayLong(['two'], { event: 'changed', payload: 'two' })
  say({ id: 2, answer: 'there' })
  for (const ticket of ['one', 'two']) textOf(ticket).reject(new Error('lost'))
  await failed
  expect(await second).toBe('there')
  expect(heard).not.toHaveBeenCalled()
})

test('who has ended a subscription hears nothing more, and the others everything', async () => {
  const { line, say } = openLine()
  const [first, second] = [vi.fn(), vi.fn()]
  const end = line.listen('changed', first)
  line.listen('changed', second)
  say({ event: 'changed', payload: 1 })
  await rest()
  end()
  say({ event: 'changed', payload: 2 })
  await rest()
  expect([first.mock.calls, second.mock.calls]).toEqual([[[1]], [[1], [2]]])
})

test('a line that says nothing any more is dead, unless it still carries what the page sends', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  const { socket } = openLine()
  for (let beat = 0; beat < 10; beat++) {
    socket.bufferedAmount = 900 - beat
    vi.advanceTimersByTime(10_000)
  }
  expect(socket.close).not.toHaveBeenCalled()
  vi.advanceTimersByTime(10_000)
  expect(socket.close).toHaveBeenCalledOnce()
})
