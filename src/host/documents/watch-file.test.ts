/*
 * Follows one file in a real temporary folder while that folder is deleted, comes back and
 * changes, until the watcher is stopped. Disk events arrive in real time through turns of
 * `setImmediate`; only `setTimeout` and `clearTimeout` are faked, so the waits of 200 and 2000 ms
 * are stepped through by hand.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { watchFile } from './watch-file'

test('a file is followed over the end of its folder, and no longer than somebody wants to know', async () => {
  const home = mkdtempSync(join(tmpdir(), 'korrindal-watch-'))
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => {
    vi.useRealTimers()
    rmSync(home, { recursive: true, force: true })
  })
  /** The disk tells in its own time, while the clock runs a hundred times as fast. */
  const told = vi.fn()
  const isTold = async (afterMs = 5000) => {
    // At most 100 steps of 50 ms, which is enough for the 2000 ms retry. It leaves at the first
    // call.
    for (let ms = 0; ms < afterMs && told.mock.calls.length === 0; ms += 50) {
      await new Promise((done) => setImmediate(done))
      vi.advanceTimersByTime(50)
    }
    return told.mock.calls.splice(0).length > 0
  }
  const path = join(home, 'api/pets.yaml')
  const write = () => {
    mkdirSync(join(home, 'api'), { recursive: true })
    writeFileSync(path, 'pets')
  }
  write()
  const stop = watchFile(path, told)
  rmSync(join(home, 'api'), { recursive: true })
  expect(await isTold(), 'it has gone').toBe(true)
  // Without its folder, `watch` throws, and each retry calls back again.
  expect(await isTold(), 'who waits looks again').toBe(true)
  write()
  expect(await isTold(), 'it is back').toBe(true)
  // Takes away calls still left from the write before, or the next check could pass without the
  // change to 'cats'.
  await isTold()
  writeFileSync(path, 'cats')
  expect(await isTold(), 'and has changed').toBe(true)
  stop()
  writeFileSync(path, 'dogs')
  expect(await isTold()).toBe(false)
})
