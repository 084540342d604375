/*
 * Follows printed values from script output through bounding to the text on screen, and checks how
 * the store gathers bursts and how dropped lines are counted. The store is shared by the whole
 * module, so the burst test relies on finding it empty.
 */
import { expect, test } from 'vitest'
import { boundConsoleEntries, consoleEntriesFromScript } from './console-entry'
import { useConsoleStore } from './console-store'
import { consoleSourceLabel, formatConsoleTime, formatConsoleValue } from './format-entry'

const print = (...messages: unknown[]) => consoleEntriesFromScript([{ level: 'log', messages }])
/** What the console shows of a printed value. */
const shown = (value: unknown) => formatConsoleValue(boundConsoleEntries(print(value))[0]!.messages[0])

const itself: Record<string, unknown> = { name: 'a' }
// Meeting the same object again inside itself must end the walk with a mark.
itself.self = itself

// The last case spends the whole character budget of an entry, 16,384, on one string.
test.each([
  ['x', 'text', 'x'],
  [null, 'text', 'null'],
  [undefined, 'text', 'undefined'],
  [12n, 'text', '12'],
  [{ a: 1 }, 'json', '{\n  "a": 1\n}'],
  [itself, 'json', '{\n  "name": "a",\n  "self": "[Circular]"\n}'],
  [{ message: 'boom', stack: 'Error: boom\n    at script' }, 'text', 'Error: boom\n    at script'],
  ['x'.repeat(30_000), 'text', `${'x'.repeat(16_384)}… [truncated]`],
])('%o is shown as %s', (value, type, text) => {
  expect(shown(value)).toEqual({ type, text })
})

test('a line names its request and its moment', () => {
  expect(consoleSourceLabel({ method: 'post', path: '/pets' })).toBe('POST /pets')
  expect(consoleSourceLabel({ method: 'post', label: 'Draft' })).toBe('Draft')
  expect(consoleSourceLabel()).toBe('')
  expect(formatConsoleTime(new Date(2026, 0, 1, 4, 3, 9, 27).getTime())).toBe('04:03:09.027')
})

test('a burst is one change, and what was cleared does not come back', async () => {
  const changes: number[] = []
  useConsoleStore.subscribe(({ entries }) => changes.push(entries.length))
  const { enqueue, clear } = useConsoleStore.getState()
  // All three fall within one 32 ms delay, so the subscriber sees a single change to 3 entries.
  for (const word of ['one', 'two', 'three']) enqueue(print(word))
  await expect.poll(() => changes).toEqual([3])
  enqueue(print('late'))
  clear()
  // Outlasts the timer that `enqueue` has started, which must then find nothing waiting.
  await new Promise((done) => setTimeout(done, 60))
  expect(useConsoleStore.getState().entries).toEqual([])
})

test('whatever makes way for newer lines, the first one left tells how many there were', () => {
  const lines = (count: number) => Array.from({ length: count }, (_, place) => print(place)[0]!)
  // Each line counts 328 towards the budget, 1,640,000 for 5,000 of them, so the number of lines
  // is the limit here, not their size.
  const first = boundConsoleEntries(lines(5002))
  expect([first.length, first[0]!.leftOut]).toEqual([5000, 2])
  // Three of 5,003 go. The first of them already stood for 2 others, hence 3 + 2 = 5, told by the
  // new first line alone.
  const next = boundConsoleEntries([...first, ...lines(3)])
  expect([next.length, next[0]!.leftOut, next[1]!.leftOut]).toEqual([5000, 5, undefined])
})
