import { expect, test } from 'vitest'
import { useEngine } from './test/engine-for-tests'
import { openProtocol } from './test/open-protocol'
import { serve } from './test/servers'

const engine = useEngine()

test.each([3, 20, 31])('a script tests an answer of %i MB as a whole', async (megabytes) => {
  const { send } = openProtocol(engine)
  const rows = Array.from({ length: megabytes * 1000 }, (_, id) => ({ id, text: 'x'.repeat(1000) }))
  const url = await serve((_, response) => response.end(JSON.stringify(rows)))
  const { result } = await send(url, {
    timeoutMs: 60_000,
    scripts: {
      after: `pm.test("all", () => pm.expect(pm.response.json().at(-1).id).to.equal(${rows.length - 1}))`,
    },
  })
  expect(result.error).toBeUndefined()
  expect(result.scripts).toMatchObject({ assertions: [{ name: 'all', passed: true }], passed: true })
  expect(JSON.parse(result.response!.body)).toHaveLength(rows.length)
})

test('where only the beginning of an answer has come, the report says that nothing was tested', async () => {
  const { send } = openProtocol(engine)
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
