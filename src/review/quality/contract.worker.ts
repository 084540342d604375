import { errorText } from '../../base/error-text'
import type { OpenApiDocument } from '../../openapi/document'
import { upgradeToOpenApi32 } from '../../openapi/upgrade/upgrade-to-32'
import { answerJobs } from '../../platform/timed-worker'
import { type BreakingChange, diffContracts } from '../model/diff-contracts'

export interface ContractJob {
  /** Empty for a new document. */
  before: string
  /** Undefined for one that was deleted. */
  after: string | undefined
}

export type ContractResult = { problem: string } | { changes: BreakingChange[] }

const nothing: OpenApiDocument = { paths: {} }

answerJobs<ContractJob, ContractResult>(async ({ before, after }) => {
  const upgraded = after === undefined ? nothing : await upgradeToOpenApi32(after).catch(errorText)
  if (typeof upgraded === 'string') return { problem: upgraded }
  // What was no valid document has promised nothing.
  const old = before ? await upgradeToOpenApi32(before).catch(() => undefined) : undefined
  return { changes: old ? diffContracts(old, upgraded) : [] }
})
