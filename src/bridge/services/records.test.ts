import { expect, test, vi } from 'vitest'
import type { Line } from '../line'
import { recordsApi } from './records'

test('what can wait in the browser does not wait for a line that is down', async () => {
  const listeners = new Map<string, Set<(payload: unknown) => void>>()
  const answers: ((answer: object) => void)[] = []
  let isDown = false
  const line: Line = {
    request: vi.fn((_, __) => new Promise((answer) => answers.push(answer))),
    notify: () => {},
    listen(event, listener) {
      const group = listeners.get(event) ?? new Set()
      listeners.set(event, group.add(listener))
      return () => void group.delete(listener)
    },
    isDown: () => isDown,
  }
  const turn = (down: boolean) => {
    isDown = down
    for (const listener of [...listeners.get('line:changed')!]) listener(down)
  }
  const { write, onGiveWay } = recordsApi(line)
  const written = write([])
  await vi.waitFor(() => answers.shift()!({ success: true }))
  expect(await written).toEqual({ success: true })
  const broken = write([])
  turn(true)
  await expect(broken).rejects.toThrow('interrupted')
  await expect(write([])).rejects.toThrow('interrupted')
  expect(line.request).toHaveBeenCalledTimes(2)
  turn(false)
  void write([])
  await vi.waitFor(() => expect(line.request).toHaveBeenCalledTimes(3))

  const giveWay = vi.fn()
  onGiveWay(giveWay)
  for (const listener of listeners.get('records:give-way')!) listener(undefined)
  expect(giveWay).toHaveBeenCalledOnce()
  await vi.waitFor(() => expect(line.request).toHaveBeenLastCalledWith('records:giving-way', undefined))
})
