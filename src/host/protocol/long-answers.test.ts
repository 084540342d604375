/*
 * Checks that long answers reach scripts and the page intact, and what a script's report holds
 * when there is too much output or too little answer. Local servers supply the bodies, picked by
 * the index in the path where there are several. Scripts run as part of `send`, and the tests read
 * their assertions and console from its result.
 */
import { expect, test } from 'vitest'
import { answers } from '../../request/model/preview/test/answers'
import { useEngine } from './test/engine-for-tests'
import { openProtocol } from './test/open-protocol'
import { serve } from './test/servers'

const engine = useEngine()

/** The longest is about as long as any that is shown. */
const known: typeof answers = [
  ...answers,
  ['31 MB', { type: 'application/json', body: JSON.stringify(Array(31_000).fill('x'.repeat(1000))) }],
]

test('scripts test answers of all kinds as they were received, however long', async () => {
  const { send } = openProtocol(engine)
  const url = await serve(({ url }, response) => {
    const { type, body } = known[Number(url!.slice(1))]![1]
    response.setHeader('Content-Type', `${type}; charset=utf-8`).end(body)
  })
  // Shared by the three runs below. Taking an entry off the end happens without an `await` in
  // between, so no answer is tested twice.
  const waiting = [...known.entries()]
  const test = async () => {
    for (let next = waiting.pop(); next; next = waiting.pop()) {
      const [place, [name, { body }]] = next
      // That mark is no part of the text.
      const text = body.replace('\uFEFF', '')
      // Only the length and the last 80 characters go into the script, which keeps it small even
      // for the answer of 31 MB. A text cut short or decoded wrongly would hardly match both.
      const after = `const text = pm.response.text()
        pm.test("whole", () => pm.expect([text.length, text.slice(-80)]).to.eql(${JSON.stringify([text.length, text.slice(-80)])}))`
      const target = { path: `/${place}`, method: 'GET' }
      const { result } = await send(url, { target, timeoutMs: 60_000, scripts: { after } })
      expect(result.scripts?.assertions, name).toEqual([{ name: 'whole', passed: true, skipped: false }])
      // The size counts the bytes as sent, including a byte order mark, which the text above
      // leaves out.
      expect(result.response!.size, name).toBe(Buffer.byteLength(body))
    }
  }
  await Promise.all([test(), test(), test()])
})

test('the page gets long texts as they were written, and the bytes of those that a text does not tell', async () => {
  const { send } = openProtocol(engine)
  // 300,000 characters, but 350,000 bytes in UTF-8, because "ä" takes two. Size and text length
  // can't be mixed up unnoticed.
  const long = 'Käse, '.repeat(50_000)
  // The last value says whether the raw bytes must come along with the text. Plain UTF-8 can be
  // restored from its text. A byte order mark or Latin-1 would be lost, and a genuine U+FFFD looks
  // just like the trace of a failed decoding.
  const bodies: [Buffer, string, boolean][] = [
    [Buffer.from(long), long, false],
    [Buffer.from(`\uFEFF${long}`), long, true],
    [Buffer.from(`${long}\ufffd`), `${long}\ufffd`, true],
    [Buffer.from(long, 'latin1'), long, true],
  ]
  const url = await serve(({ url }, response) => {
    response.setHeader('Content-Type', 'text/plain').end(bodies[Number(url!.slice(1))]![0])
  })
  for (const [place, [bytes, text, hasBytes]] of bodies.entries()) {
    const { result } = await send(`${url}/${place}`)
    const { body, size, bytes: told } = result.response!
    expect([String(body) === text, size, told !== undefined]).toEqual([true, bytes.length, hasBytes])
    if (told) expect(Buffer.from(told, 'base64').equals(bytes)).toBe(true)
  }
})

test('where only the beginning of an answer has come, the report says that nothing was tested', async () => {
  const { send } = openProtocol(engine)
  // The answer is never ended, so it is the time-out of 1500 ms that stops the wait, with only a
  // beginning received.
  const url = await serve((_, response) => void response.writeHead(200).write('{"begins":'))
  const { result } = await send(url, { timeoutMs: 1500, scripts: { after: 'pm.test("all", () => {})' } })
  expect(result.scripts).toMatchObject({
    assertions: [],
    test: [{ error: { message: 'The tests did not run: they need the whole answer.' } }],
    passed: false,
  })
})

test('a console has all that scripts use elsewhere', async () => {
  const { send } = openProtocol(engine)
  const url = await serve((_, response) => response.end('{}'))
  const after = `console.table([{ a: 1, b: 2 }], ["b"])
    console.group("pets"); console.groupEnd()
    console.time("t"); console.timeEnd("t")
    console.assert(true, "silent"); console.assert(false, "said")
    console.count(); console.count()
    console.dir({ a: 1 })
    pm.test("goes on", () => {})`
  const { result } = await send(url, { scripts: { after } })
  expect(result.scripts).toMatchObject({ assertions: [{ name: 'goes on', passed: true }], passed: true })
  // Ten console calls leave seven entries: `groupEnd`, `time` and an assertion that holds print
  // nothing. The table keeps only the column "b" that was asked for.
  expect(result.scripts!.console.map(({ messages }) => messages)).toEqual([
    [[{ b: 2 }]],
    ['pets'],
    [expect.stringMatching(/^t: \d+ ms$/)],
    ['Assertion failed', 'said'],
    ['default: 1'],
    ['default: 2'],
    [{ a: 1 }],
  ])
})

test('a script that prints without end keeps its newest lines, and says how many are gone', async () => {
  const { send } = openProtocol(engine)
  const url = await serve((_, response) => response.end('{}'))
  const after = 'for (let line = 0; line < 5003; line++) console.log(line)'
  const { result } = await send(url, { timeoutMs: 60_000, scripts: { after } })
  const { console } = result.scripts!
  expect([console.length, console[0], console.at(-1)!.messages]).toMatchObject([
    5000,
    { messages: [3], leftOut: 3 },
    [5002],
  ])
})
