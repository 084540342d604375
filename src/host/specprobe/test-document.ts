/*
 * Tests the operations of a document and sums the outcomes up in one scenario report. They run in
 * the order that inTurns gives, with one Records handed to each try, and the steps are sorted back
 * into the document's order afterwards. An operation with a reason to skip becomes a step without
 * any request.
 */
import type { OpenApiDocument } from '../../openapi/document'
import { operationProtocol } from '../../openapi/operation-protocol'
import { formatOperationRef } from '../../openapi/operation-ref'
import { endpointsOf, type PlacedOperation } from '../../openapi/reading/operations'
import type { ReportStep, ScenarioReport } from '../../scenario/model/run/scenario-report'
import { statusOf, summaryOf } from '../../scenario/model/run/sum-up'
import { Records } from '../judge/records'
import { inTurns, readers } from '../judge/turns'
import { type Target, testOperation } from './test-operation'

/** Sends a request of each operation, one after the other. */
export async function testDocument(document: OpenApiDocument, target: Target): Promise<ScenarioReport> {
  const started = performance.now()
  const operations = endpointsOf(document)
  const records = new Records()
  const steps: ReportStep[] = []
  for (const placed of inTurns(operations).flat()) {
    const { method, path, operation } = placed
    const ref = formatOperationRef(method, path)
    const name = typeof operation.summary === 'string' && operation.summary ? operation.summary : ref
    // The index is the place in the document, not in the run, and the sort below relies on it.
    // indexOf compares by identity, so inTurns has to hand on the very same objects.
    const about = { index: operations.indexOf(placed), ref, name, method: method.toUpperCase() }
    const reason = reasonToSkip(placed, target)
    steps.push({
      ...about,
      ...(reason
        ? { status: 'skipped', notRun: true, notRunReason: reason }
        : await testOperation(document, placed, target, records)),
    })
  }
  steps.sort((one, other) => one.index - other.index)
  // With nothing passed the report counts as failed, even if each step was only skipped; from one
  // passed step on, statusOf decides.
  const summary = summaryOf(steps, Math.round(performance.now() - started))
  return {
    name: document.info?.title ?? '',
    // Where nothing could be judged, nobody knows.
    status: summary.passed > 0 ? statusOf(summary) : 'failed',
    generatedAt: new Date().toISOString(),
    summary,
    variables: {},
    steps,
  }
}

function reasonToSkip({ method, operation }: PlacedOperation, { server }: Target): string | undefined {
  // This holds even where a server is named, whereas the next check falls away with one.
  if (!['http', 'sse'].includes(operationProtocol(operation)))
    return 'Only HTTP requests with a single answer are tested.'
  // The document's own server may be the one that customers use.
  if (!server && !readers.includes(method)) return 'It may change data: name the server with --server.'
  return undefined
}
