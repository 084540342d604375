import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { expect, test } from 'vitest'
import { unlessAborted, withinTime } from './abort-signals'

test('a time limit holds, also when memory is tidied meanwhile', async () => {
  setFlagsFromString('--expose-gc')
  const tidy = runInNewContext('gc') as () => void
  const signal = withinTime(new AbortController().signal, 200)
  await new Promise((done) => setTimeout(done, 20))
  tidy()
  await expect.poll(() => signal.aborted).toBe(true)
})

test('nobody waits for work that was called off, before or after it began', async () => {
  const calledOff = new AbortController()
  const waiting = unlessAborted(calledOff.signal, new Promise(() => {}))
  calledOff.abort(new Error('Enough.'))
  await expect(waiting).rejects.toThrow('Enough.')
  await expect(unlessAborted(calledOff.signal, new Promise(() => {}))).rejects.toThrow('Enough.')
  const { signal } = new AbortController()
  expect(await unlessAborted(signal, Promise.resolve('done'))).toBe('done')
  await expect(unlessAborted(signal, Promise.reject(new Error('It failed.')))).rejects.toThrow('It failed.')
})
