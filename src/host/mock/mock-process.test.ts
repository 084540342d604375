/*
 * Runs `MockProcess` with a small script in place of the real mocks. The script speaks the same
 * messages, and the names it is given decide whether it crashes or starts late.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { MockOptions } from '../../bridge/services/mock'
import { hostForTests } from '../test/host-for-tests'
import { MockProcess } from './mock-process'

/** Starts what it is told by a name; "slow" is ready only after somebody has asked for the list. */
const program = `
const running = []
let slow = () => {}
process.on('message', ({ ask, operation, args: [name] }) => {
  const answer = (value) => process.send({ answered: ask, value })
  const start = () => (running.push(name), answer(process.pid))
  if (name === 'crash') process.exit(1)
  if (operation === 'stop') answer(void running.splice(running.indexOf(name), 1))
  if (operation === 'start') name === 'slow' ? (slow = start) : start()
  if (operation !== 'list') return
  answer([...running])
  slow()
  slow = () => {}
})
process.on('disconnect', () => process.exit())
`

test('mocks start again after their process has crashed, and it ends with the last of them', async () => {
  const { folder } = hostForTests()
  const path = join(folder, 'mocks.cjs')
  writeFileSync(path, program)
  const onChanged = vi.fn()
  const mocks = new MockProcess(onChanged, path)
  onTestFinished(() => mocks.end())
  // The script answers a start with its process id, which tells whether two mocks share a process.
  const start = (name: string) => mocks.start(name as never, {} as MockOptions) as unknown as Promise<number>
  const first = await start('a')
  await expect(start('crash')).rejects.toThrow('has ended. Start them again.')
  // The lost process is forgotten, so the list is empty without a new one, and its end was told
  // once.
  expect([await mocks.list(), onChanged.mock.calls.length]).toEqual([[], 1])

  const second = await start('a')
  expect(second).not.toBe(first)
  // Not awaited: `stop` asks for the list, gets an empty one, and only then is "slow" ready. The
  // count of pending starts alone keeps the process.
  const slow = start('slow')
  await mocks.stop('a')
  expect(await slow, 'what starts meanwhile needs its process').toBe(second)
  expect(await mocks.list()).toEqual(['slow'])
  await mocks.stop('slow')
  await expect.poll(() => isRunning(second)).toBe(false)
})

function isRunning(pid: number): boolean {
  try {
    // Signal 0 sends nothing; it throws when there is no such process.
    return process.kill(pid, 0)
  } catch {
    return false
  }
}
