import { expect, test } from 'vitest'
import { readText } from './read-text'

test('a server that never ends its answer is left, and fills no memory', async () => {
  let sent = 0
  let isLeft = false
  const endless = new ReadableStream<Uint8Array>({
    pull(controller) {
      // Without an end the test would have none either.
      if (++sent > 1000) controller.close()
      else controller.enqueue(new TextEncoder().encode('ü'.repeat(50)))
    },
    cancel() {
      isLeft = true
    },
  })
  await expect(readText(new Response(endless), 1000)).rejects.toThrow('larger than 1000 bytes')
  expect(isLeft).toBe(true)
  expect(sent).toBeLessThan(20)
  expect(await readText(new Response('ü'.repeat(500)), 1000)).toHaveLength(500)
})
