/*
 * Runs `SourceReader` against a tiny script in place of the real one. The script answers with its
 * own process id, so equal answers mean that the same process was used again.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { SourceReader } from './source-reader'
import { hostForTests } from './test/host-for-tests'

/**
 * `wrong` reports a failure and lives on, `crash` ends without an answer, and `last` ends once its
 * answer is sent.
 */
const program = `
process.on('message', ({ ask: { root } }) => {
  if (root === 'wrong') return process.send({ failure: 'Wrong.' })
  if (root === 'crash') process.exit(1)
  process.send({ answer: process.pid }, () => root === 'last' && process.exit())
})
`

test('one process reads for many tasks, and another takes its place when it has ended in whatever way', async () => {
  const { folder } = hostForTests()
  const path = join(folder, 'reader.cjs')
  writeFileSync(path, program)
  const reader = new SourceReader({ program: path })
  onTestFinished(() => reader.close())
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const read = (root: string, signal?: AbortSignal) =>
    reader.ask('outlines', { root, paths: [] }, { signal }) as unknown as Promise<number>
  const first = await read('a')
  await expect(read('wrong')).rejects.toThrow('Wrong.')
  // Longer than the ten minutes that a task may take by default: a timer left over from a settled
  // task would now kill the process.
  vi.advanceTimersByTime(3_600_000)
  expect(await read('a'), 'an hour later').toBe(first)
  expect(await read('last'), 'a task that fails costs nothing else').toBe(first)
  // The answer arrives before the process has ended, so the next task waits for that.
  await expect.poll(() => isRunning(first)).toBe(false)

  const second = await read('a')
  await expect(read('crash')).rejects.toThrow('needs more memory')
  const third = await read('a')
  // Stopping a task kills its process, hence a fourth id below.
  const stop = new AbortController()
  const stopped = read('a', stop.signal)
  stop.abort()
  await expect(stopped).rejects.toThrow('Stopped.')
  expect(new Set([first, second, third, await read('a')]).size).toBe(4)
})

function isRunning(pid: number): boolean {
  // Signal 0 only asks whether the process exists, and throws if it does not.
  try {
    return process.kill(pid, 0)
  } catch {
    return false
  }
}
