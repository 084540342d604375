import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { expect, test } from 'vitest'
import { withinTime } from './abort-signals'

test('a time limit holds, also when memory is tidied meanwhile', async () => {
  setFlagsFromString('--expose-gc')
  const tidy = runInNewContext('gc') as () => void
  const signal = withinTime(new AbortController().signal, 200)
  await new Promise((done) => setTimeout(done, 20))
  tidy()
  await expect.poll(() => signal.aborted).toBe(true)
})
