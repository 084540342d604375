import type { RequestBody } from '../../openapi/document'
import { dereference, isReference } from '../../openapi/references/resolve-reference'
import { toScanBody, toScanResponse } from './media-lists'
import { isSame } from './merge-values'
import type { ScanOperation, ScanProject } from './records'

/** An operation with the things themselves where it refers to them, and the way back for those that are still the same. */
export function spelledOut(operation: ScanOperation, { definitions }: ScanProject) {
  /** Undefined for what is none, or leads out of the document. */
  const referred = (part: unknown): unknown => {
    const found = isReference(part) ? dereference(part, { components: definitions }) : part
    return found === part ? undefined : found
  }
  const { requestBody } = operation
  const body = referred(requestBody) as RequestBody | undefined
  const whole: ScanOperation = {
    ...operation,
    parameters: operation.parameters.map((part) => (referred(part) as typeof part) ?? part),
    responses: operation.responses.map((part) => {
      const found = referred(part)
      return found ? toScanResponse(part.statusCode, found) : part
    }),
    ...(body && { requestBody: toScanBody(body) }),
  }
  const asReferences = (changed: ScanOperation): ScanOperation => ({
    ...changed,
    parameters: asBefore(changed.parameters, whole.parameters, operation.parameters),
    responses: asBefore(changed.responses, whole.responses, operation.responses),
    ...(requestBody && isSame(changed.requestBody, whole.requestBody) && { requestBody }),
  })
  return { whole, asReferences }
}

/** Those that stand in `read` as they stand in `written`. */
const asBefore = <Part>(parts: readonly Part[], read: readonly Part[], written: readonly Part[]): Part[] =>
  parts.map((part) => written[read.findIndex((one) => isSame(one, part))] ?? part)
