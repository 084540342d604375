import { resolve } from 'node:path'
import { RequestEngine } from '../src/host/protocol/request-engine'
import { runScenario } from '../src/host/scenario/run-scenario'
import type { OpenApiDocument } from '../src/openapi/document'
import type { ScenarioDefinition, ScenarioStep } from '../src/scenario/model/plan/scenario-plan'
import { type Figure, median, peakMemory } from './frame'
import { largeDocument } from './large-document'
import { startSmallServer } from './small-server'

const steps = 24
const rows = 25

/** What the runner itself costs, beside the requests. */
export async function run(): Promise<Figure[]> {
  const server = await startSmallServer()
  const engine = new RequestEngine(resolve(import.meta.dirname, '../build/engine/main.js'))
  const step = {
    ref: 'GET /user',
    request: {
      values: { query: { page: '{{page}}' } },
      extract: [{ name: 'id', from: 'body' as const, path: '$.id' }],
      assertions: [
        { name: 'status', assert: 'status' as const, value: 200 },
        { name: 'id', assert: 'jsonPath' as const, path: '$.id', equals: 1 },
      ],
    },
  }
  const all = {
    name: 'Bench',
    data: Array.from({ length: rows }, (_, index) => ({ page: String(index) })),
    steps: Array(steps).fill(step),
  }
  const scripts = { test: 'pm.test("id", () => pm.expect(pm.response.json().id).to.eql(1))' }
  const scriptedStep: ScenarioStep = { ref: 'GET /user', request: { scripts } }
  const scripted = { name: 'Scripts', steps: Array(10).fill(scriptedStep) }
  const runWith = async (spec: OpenApiDocument, scenario: ScenarioDefinition = all) => {
    const { status, summary } = await runScenario(
      {
        spec,
        scenario,
        config: { timeout: 10_000, serverUrl: server.url, requester: {} },
      },
      { engine, folder: '', network: {} },
      new AbortController().signal,
      () => {},
    )
    if (status !== 'passed') throw new Error(`${summary.passed} of ${summary.total} have passed.`)
  }
  const small = { paths: { '/user': { get: {} } } }
  const large: OpenApiDocument = JSON.parse(largeDocument())
  // The server's answer is not the one that is described there.
  Object.assign(large.paths!, small.paths)

  try {
    const bare = await median(server.bareRequest, 200)
    await runWith(small)
    const each = (await median(() => runWith(small), 3)) / (steps * rows)
    const eachInLarge = (await median(() => runWith(large), 3)) / (steps * rows)
    const eachScripted = (await median(() => runWith(small, scripted), 1)) / scripted.steps.length
    const heap: number[] = []
    const memory = await peakMemory(async () => {
      for (let round = 0; round < 5; round++) {
        await runWith(small)
        heap.push(Math.round(process.memoryUsage().rss / 1024 / 1024))
      }
    })
    return [
      { name: 'a bare request of Node', ms: bare },
      {
        name: `the same as a step, ${steps} of them with ${rows} rows`,
        ms: each,
        ratio: each / bare,
        note: `${memory}; after each run ${heap.join(', ')} MB`,
      },
      { name: 'the same in a document of 13 MB', ms: eachInLarge, ratio: eachInLarge / bare },
      {
        name: 'each of ten steps with a script, the first ones',
        ms: eachScripted,
        ratio: eachScripted / bare,
      },
    ]
  } finally {
    engine.end()
    await server.close()
  }
}
