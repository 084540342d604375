/*
 * Turns changed OpenAPI documents into evidence of the same shape as that of other checks. A
 * worker parses and compares each document, one after another, and its answer becomes one or two
 * records.
 */
import { timedWorker } from '../../platform/timed-worker'
import type { Evidence, FileChange } from '../model/records'
import type { ContractJob, ContractResult } from './contract.worker'

const run = timedWorker<ContractJob, ContractResult>(
  () => new Worker(new URL('./contract.worker.ts', import.meta.url), { type: 'module' }),
  60_000,
)

/**
 * Goes by the file name: `api/openapi.v2.yaml` matches, while `docs/my-openapi.json` and
 * `openapi/pets.yaml` do not.
 */
const contracts = /(?:^|\/)(?:openapi|swagger)[^/]*\.(?:ya?ml|json)$/i

/** Whether the API documents among the changes are valid, and what they break for their callers. */
export async function contractEvidence(changes: readonly FileChange[]): Promise<Evidence[]> {
  const evidence: Evidence[] = []
  for (const { path, status, before, after } of changes) {
    if (!contracts.test(path)) continue
    const isGone = status === 'deleted'
    const startedAt = new Date().toISOString()
    // Exit code and status both follow from `isFine`, so they cannot disagree. `output` is spread
    // last and replaces the empty defaults.
    const item = (kind: keyof typeof checks, isFine: boolean, output: Partial<Evidence>): Evidence => ({
      id: `${kind.replace('.', '-')}:${path}`,
      kind,
      title: `${checks[kind].title} · ${path}`,
      command: checks[kind].command,
      exitCode: isFine ? 0 : 1,
      stdout: '',
      stderr: '',
      status: isFine ? 'pass' : 'fail',
      verification: 'verified',
      reproducible: true,
      startedAt,
      finishedAt: new Date().toISOString(),
      path,
      ...output,
    })
    // A worker that fails or runs out of time becomes a failed schema check, so one bad document
    // does not stop the others.
    const result = await run({ before, after: isGone ? undefined : after }).catch((error: Error) => ({
      problem: error.message,
    }))
    if ('problem' in result) {
      evidence.push(item('contract.schema', false, { stderr: result.problem }))
      continue
    }
    // A deleted document is compared with an empty one. It gets no schema record, only the one on
    // drift.
    const { changes: found } = result
    const breaking = found.filter((change) => change.breaking).length
    const lines = found.map((change) => `${change.breaking ? 'BREAKING' : 'info'}: ${change.message}`)
    if (!isGone) evidence.push(item('contract.schema', true, { stdout: 'OpenAPI document is valid.' }))
    evidence.push(
      item('contract.type-drift', breaking === 0, {
        stdout: lines.join('\n') || 'No contract drift.',
        meta: { breaking, total: found.length },
      }),
    )
  }
  return evidence
}

const checks = {
  'contract.schema': { title: 'Contract schema', command: 'validate' },
  'contract.type-drift': { title: 'Contract type drift', command: 'compare' },
}
