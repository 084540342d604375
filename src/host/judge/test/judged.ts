/*
 * Puts one document and one server before three tools and returns what each of them says, as maps
 * from operation to verdict. The operations are put in order once, and that list goes to the
 * agents' tool and into the plan, while `testDocument` gets the whole document. The three run one
 * after another against the same address, so what one leaves on the server is there for the next.
 */
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { OpenApiDocument } from '../../../openapi/document'
import { formatOperationRef } from '../../../openapi/operation-ref'
import { operationsOf } from '../../../openapi/reading/operations'
import { buildTestPlan } from '../../../scenario/model/plan/test-plan'
import { agentTools } from '../../dev-mcp/test/agent-tools'
import type { RequestEngine } from '../../protocol/request-engine'
import { runScenario } from '../../scenario/run-scenario'
import { testDocument } from '../../specprobe/test-document'
import { englishText } from '../../texts'
import { inTurns } from '../turns'

/** The verdicts of all three tools, by operation. */
export async function judged(
  engine: RequestEngine,
  path: string,
  document: OpenApiDocument,
  baseUrl: string,
) {
  const refs = inTurns(operationsOf(document))
    .flat()
    .map(({ method, path }) => formatOperationRef(method, path))
  const probed = await testDocument(document, { server: baseUrl, wallet: { environment: {} } })

  const call = await agentTools(engine, path, baseUrl)
  const results: { ref: string; verdict: string }[] = []
  // The tool answers in pages: `next` says where the following one starts, and a page without it
  // ends the loop.
  for (let from: number | undefined = 0; from !== undefined; ) {
    const page = JSON.parse(await call('run_contract_tests', { refs, from }))
    results.push(...page.results)
    from = page.next
  }

  const steps = buildTestPlan(refs, document, englishText).plan!.steps
  const planned = await runScenario(
    {
      // A plan has room for 24 steps; the runner takes any number.
      scenario: {
        name: 'All',
        steps,
        stopOnFailure: false,
        variables: { name: 'Rex', ifMatch: '"unknown"' },
      },
      spec: document,
      config: { timeout: 20_000, serverUrl: baseUrl, requester: {} },
    },
    { engine, folder: mkdtempSync(join(tmpdir(), 'shop-')), network: {} },
    new AbortController().signal,
    () => {},
  )
  // Keyed by operation, so maps can be compared whatever order a tool reports in. A ref that came
  // twice would keep its last status.
  const statuses = (each: { ref: string; status: string }[]) =>
    Object.fromEntries(each.map(({ ref, status }) => [ref, status]))
  return {
    specprobe: statuses(probed.steps),
    agents: statuses(results.map(({ ref, verdict: status }) => ({ ref, status }))),
    scenario: statuses(planned.steps),
  }
}
