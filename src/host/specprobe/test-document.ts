import type { OpenApiDocument } from '../../openapi/document'
import { operationProtocol } from '../../openapi/operation-protocol'
import { formatOperationRef } from '../../openapi/operation-ref'
import { operationsOf, type PlacedOperation } from '../../openapi/operations-of'
import type { ReportStep, ScenarioReport } from '../../scenario/model/run/scenario-report'
import { statusOf, summaryOf } from '../../scenario/model/run/sum-up'
import { Sender } from './sender'
import { type Target, testOperation } from './test-operation'

/** What is made has to be there when it is read, and what is deleted must not be missing then. */
const order = ['post', 'put', 'patch', 'delete']
const readers = ['get', 'head', 'options', 'query']
const turnOf = ({ method }: PlacedOperation): number =>
  method === 'post' ? 0 : readers.includes(method) ? 1 : 1 + order.indexOf(method)

/** Sends a request of each operation, one after the other. */
export async function testDocument(document: OpenApiDocument, target: Target): Promise<ScenarioReport> {
  const started = performance.now()
  const operations = operationsOf(document).map((placed, index) => ({ placed, index }))
  const steps: ReportStep[] = []
  const sender = new Sender()
  for (const { placed, index } of operations.toSorted((a, b) => turnOf(a.placed) - turnOf(b.placed))) {
    const { method, path, operation } = placed
    const ref = formatOperationRef(method, path)
    const name = typeof operation.summary === 'string' && operation.summary ? operation.summary : ref
    const about = { index, ref, name, method: method.toUpperCase() }
    const reason = reasonToSkip(placed, target)
    steps.push({
      ...about,
      ...(reason
        ? { status: 'skipped', notRun: true, notRunReason: reason }
        : await testOperation(document, placed, target, sender)),
    })
  }
  sender.close()
  steps.sort((one, other) => one.index - other.index)
  const summary = summaryOf(steps, Math.round(performance.now() - started))
  return {
    name: document.info?.title ?? '',
    status: statusOf(summary),
    generatedAt: new Date().toISOString(),
    summary,
    variables: {},
    steps,
  }
}

function reasonToSkip({ method, operation }: PlacedOperation, { server }: Target): string | undefined {
  if (operationProtocol(operation) !== 'http') return 'Only HTTP requests with a single answer are tested.'
  // The document's own server may be the one that customers use.
  if (!server && !readers.includes(method)) return 'It may change data: name the server with --server.'
  return undefined
}
