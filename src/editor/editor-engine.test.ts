/*
 * Tests the queue in front of the editors' shared worker, with a class that answers on the test's
 * own thread through the real request handler. Each request passes through postMessage, which
 * records it in sent, so the tests can check both the answers and what travelled for them. The
 * engine keeps its worker, its last text and its known schemas in module variables, so they carry
 * over from one test to the next; only sent is emptied.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { openEditorEngine } from './editor-engine'
import { createRequestHandler, type EngineRequest } from './engine/worker-protocol'

/** What was sent to the worker, which answers a little later, as a real one does. */
const sent: EngineRequest[] = []
/**
 * Read when the answer is due, so it has to stay set until the request has failed.
 */
let failing = false
/**
 * Read when a message is posted, so it can be reset as soon as the request that is to hang has
 * been sent.
 */
let hanging = false

class WorkerOnThisThread {
  onmessage?: (event: { data: unknown }) => void
  onerror?: (event: { message: string }) => void
  private readonly handle = createRequestHandler()
  private isGone = false

  postMessage(message: EngineRequest) {
    // A real worker gets a copy, too, so neither side can see what the other changes later.
    const request = structuredClone(message)
    sent.push(request)
    if (hanging || this.isGone) return
    setTimeout(() => {
      if (failing) return this.onerror?.({ message: 'lost' })
      const answer = this.handle(request)
      if (answer) this.onmessage?.({ data: structuredClone(answer) })
    })
  }

  terminate() {
    this.isGone = true
  }
}
// The engine starts its worker with the first request, not on import, so this is early enough.
vi.stubGlobal('Worker', WorkerOnThisThread)
beforeEach(() => sent.splice(0))

test('a newer request overtakes older ones of the same editor and operation only', async () => {
  const [one, other] = [openEditorEngine(), openEditorEngine()]
  const format = (engine: typeof one, text: string) => engine.ask('formatYaml', text)
  const answers = await Promise.all([
    format(one, 'a:   1'),
    format(one, 'a:   2'),
    format(one, 'a:   3'),
    format(other, 'b:   1'),
    one.ask('analyse', { text: 'a: 1', mode: 'yaml', check: 'syntax' }),
  ])
  // The first was already with the worker when the third came, so its answer is dropped. The
  // analysis is another operation and the other engine counts for itself, so neither is overtaken.
  expect(answers).toEqual([
    undefined,
    undefined,
    'a: 3',
    'b: 1',
    { status: 'Syntax checked', diagnostics: [] },
  ])
  // The second was still waiting and never reached the worker.
  expect(sent.map(({ request }) => request)).not.toContain('a:   2')
})

test('a closed engine answers nothing more', async () => {
  const engine = openEditorEngine()
  const answer = engine.ask('formatYaml', 'a:   1')
  // Closing forgets which request is the newest, so the one under way counts as overtaken and
  // resolves with undefined instead of staying open.
  engine.close()
  expect(await answer).toBeUndefined()
})

test('a long text travels in pieces, and after an edit only what changed', async () => {
  const engine = openEditorEngine()
  const long = `a: 1\n${'# comment\n'.repeat(100_000)}`
  const find = (text: string) => engine.ask('findNearestKey', { text, mode: 'yaml', path: ['last'] })
  expect(await find(`${long}last: 2\n`)).toMatchObject({ line: 100_002 })
  expect(await find(`b: 3\n${long}last: 2\n`)).toMatchObject({ line: 100_003 })
  const lengths = sent.map(({ textChange }) => textChange!.inserted.length)
  // The text has about a million characters and a piece at most 250,000, so no message may carry
  // even half of it.
  expect(Math.max(...lengths)).toBeLessThan(long.length / 2)
  expect(lengths.at(-1)).toBe('b: 3\n'.length)
})

test('a schema travels once, and again only when the worker had to forget it', async () => {
  const engine = openEditorEngine()
  // One more than the 16 that the engine keeps, so the last one pushes out the first. They are
  // known by identity, so the same objects must be used again.
  const schemas = Array.from({ length: 17 }, (_, index) => ({ const: index }))
  const messageFor = async (schema: object) => {
    const analysis = await engine.ask('analyse', {
      text: '-1',
      mode: 'json',
      check: 'schema',
      schema: schema as never,
    })
    return analysis?.diagnostics[0]?.message
  }
  for (const schema of [...schemas, schemas[16]!, schemas[0]!]) {
    // The value -1 meets none of the schemas, and the message names the constant, which proves
    // that the right schema was applied.
    expect(await messageFor(schema)).toBe(`Value must be exactly ${(schema as { const: number }).const}.`)
  }
  expect(sent.map(({ newSchema }) => newSchema !== undefined)).toEqual([
    ...schemas.map(() => true),
    false,
    true,
  ])
})

test('a lost worker fails its request and is replaced', async () => {
  const engine = openEditorEngine()
  const find = (text: string) => engine.ask('findNearestKey', { text, mode: 'yaml', path: ['last'] })
  expect(await find('a: 1\nlast: 2\n')).toMatchObject({ line: 2 })
  failing = true
  await expect(engine.ask('formatYaml', 'a:   1')).rejects.toThrow('lost')
  failing = false
  // The new one knows nothing of the text.
  expect(await find('a: 1\nb: 1\nlast: 2\n')).toMatchObject({ line: 3 })
})

test('a worker that never answers is replaced, and the others wait no longer', async () => {
  // Before the requests, because the engine sets its time limit when it sends one.
  vi.useFakeTimers()
  hanging = true
  const stuck = openEditorEngine().ask('analyse', { text: '1', mode: 'json', check: 'schema', schema: {} })
  // Another engine, but the same worker: this one waits in the queue until the stuck one is given
  // up.
  const next = openEditorEngine().ask('formatYaml', 'a:   1')
  hanging = false
  // Attached before the clock moves, so that the rejection finds a handler when it comes.
  const failure = expect(stuck).rejects.toThrow('takes too long')
  // Past the 15 seconds that an analysis may take, which leaves time for the new worker to answer
  // the waiting request.
  await vi.advanceTimersByTimeAsync(20_000)
  vi.useRealTimers()
  await failure
  expect(await next).toBe('a: 1')
})
