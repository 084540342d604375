import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { OpenApiDocument } from '../../openapi/document'
import { formatOperationRef } from '../../openapi/operation-ref'
import { operationsOf } from '../../openapi/reading/operations'
import { buildTestPlan } from '../../scenario/model/plan/test-plan'
import { agentTools } from '../dev-mcp/test/agent-tools'
import { withFilesBeside } from '../files-beside'
import { useEngine } from '../protocol/test/engine-for-tests'
import { serve } from '../protocol/test/servers'
import { runScenario } from '../scenario/run-scenario'
import { testDocument } from '../specprobe/test-document'
import { englishText } from '../texts'
import { otherFiles, shop, shopDocument } from './test/shop-of-faults'
import { inTurns } from './turns'

const engine = useEngine()

/** The verdicts of all three tools, by operation. */
async function judged(path: string, document: OpenApiDocument, baseUrl: string) {
  const refs = inTurns(operationsOf(document))
    .flat()
    .map(({ method, path }) => formatOperationRef(method, path))
  const probed = await testDocument(document, { server: baseUrl })

  const call = await agentTools(engine, path, baseUrl)
  const { results } = JSON.parse(await call('run_contract_tests', { refs })) as {
    results: { ref: string; verdict: string }[]
  }

  const steps = buildTestPlan(refs, document, englishText).plan!.steps
  const planned = await runScenario(
    {
      // A plan has room for 24 steps; the runner takes any number.
      scenario: { name: 'All', steps, stopOnFailure: false, variables: { name: 'Rex' } },
      spec: document,
      config: { timeout: 20_000, serverUrl: baseUrl, requester: {} },
    },
    { engine, folder: mkdtempSync(join(tmpdir(), 'shop-')), network: {} },
    new AbortController().signal,
    () => {},
  )
  const statuses = (each: { ref: string; status: string }[]) =>
    Object.fromEntries(each.map(({ ref, status }) => [ref, status]))
  return {
    specprobe: statuses(probed.steps),
    agents: statuses(results.map(({ ref, verdict: status }) => ({ ref, status }))),
    scenario: statuses(planned.steps),
  }
}

test('thirty faults are faults to all three judges, and a server without any has none, also the second time', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'shop-'))
  for (const [name, content] of Object.entries({ ...otherFiles, 'api.json': shopDocument }))
    writeFileSync(join(folder, name), JSON.stringify(content))
  const path = join(folder, 'api.json')
  const document = await withFilesBeside(shopDocument as unknown as OpenApiDocument, path)
  const right = shop(false)
  const rightUrl = await serve(right.listener)
  const wrongUrl = await serve(shop(true).listener)

  for (const turn of ['first', 'second']) {
    const { specprobe, agents, scenario } = await judged(path, document, rightUrl)
    expect(new Set(Object.values(specprobe)), turn).toEqual(new Set(['passed']))
    expect(agents, turn).toEqual(specprobe)
    expect(scenario, turn).toEqual(specprobe)
    // Each has deleted its own pet, and nobody else's.
    expect([...right.pets.keys()]).toEqual([1])

    const faults = await judged(path, document, wrongUrl)
    const verdicts = Object.entries(faults.specprobe).filter(([ref]) => ref.startsWith('GET'))
    expect(verdicts.length).toBeGreaterThan(30)
    expect(verdicts.filter(([, verdict]) => !['failed', 'refused'].includes(verdict))).toEqual([])
    expect(faults.agents, turn).toEqual(faults.specprobe)
    expect(faults.scenario, turn).toEqual(faults.specprobe)
  }
})
