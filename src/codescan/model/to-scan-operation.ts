/*
 * Turns an edited OpenAPI operation back into the record that a scan keeps, and works out which of
 * its gaps are still open. The editable members come from the operation, while the path and
 * whatever else the scan knew come from the base record. The gaps are found by comparing that base
 * with the edit, so it has to be the record from before the edit.
 */
import { canonicalJson } from '../../base/canonical-json'
import { isRecord, listOf } from '../../base/record'
import type { OpenApiDocument, Operation } from '../../openapi/document'
import { templateNames } from '../../openapi/path-template'
import { isCompleteContent, isCompleteSchema } from './complete-schema'
import { fromScanBody, fromScanResponses, responseEntries, toScanBody, toScanResponses } from './media-lists'
import type { ScanOperation } from './records'

/** A person has edited an operation of a scan: the record of it, with the gaps that are still open. */
export function toScanOperation(
  base: ScanOperation,
  operation: Operation,
  document: OpenApiDocument,
): ScanOperation {
  // Taken out by name so that what a person has cleared does not return from the base: without a
  // summary in the operation, the result has none either.
  const { review: _, differences: __, operationId, summary, tags, requestBody: ___, ...rest } = base
  const { requestBody } = operation
  return {
    ...rest,
    ...(operation.operationId !== undefined && { operationId: operation.operationId }),
    ...(operation.summary !== undefined && { summary: operation.summary }),
    ...(operation.tags !== undefined && { tags: operation.tags }),
    parameters: operation.parameters ?? [],
    ...(requestBody && { requestBody: toScanBody(requestBody) }),
    responses: toScanResponses(operation.responses),
    gaps: recomputeGaps(base, operation, document),
  }
}

/** Only an edit closes a gap: what the scan has left open stays so where nobody has touched it. */
export function recomputeGaps(before: ScanOperation, edited: Operation, document: OpenApiDocument): string[] {
  const differ = (one: unknown, other: unknown) => canonicalJson(one) !== canonicalJson(other)
  const closed = new Set<string>()
  // Both conditions count. Complete responses that nobody changed leave the two gaps open, and so
  // does an edit after which one response still lacks a complete schema.
  if (
    differ(
      fromScanResponses(before.responses ?? []),
      Object.fromEntries(responseEntries(edited.responses)),
    ) &&
    isAnswered(edited.responses, document)
  ) {
    closed.add('response-unknown').add('response-schema-unknown')
  }
  // No body before and none now is no difference, so the gaps stay.
  if (
    differ(before.requestBody && fromScanBody(before.requestBody), edited.requestBody) &&
    // Somebody has taken out what was read wrongly.
    (!edited.requestBody || isCompleteContent(edited.requestBody.content, document))
  ) {
    closed.add('body-unknown').add('body-schema-unknown')
  }
  // This one needs no edit. A path without variables closes it too, as `every` holds for an empty
  // list.
  if (templateNames(before.path).every((name) => isTyped(name, edited, document)))
    closed.add('path-param-untyped')
  return (before.gaps ?? []).filter((gap) => !closed.has(gap))
}

const hasNoBody = (status: string) => /^(?:1\d\d|204|205|304)$/.test(status)

/**
 * An operation without responses is not answered, nor is one where any response is a reference,
 * whatever that leads to.
 */
function isAnswered(responses: unknown, document: OpenApiDocument): boolean {
  const all = responseEntries(responses)
  return (
    all.length > 0 &&
    all.every(
      ([status, response]) =>
        isRecord(response) &&
        !Object.hasOwn(response, '$ref') &&
        (hasNoBody(status) || isCompleteContent(response.content, document)),
    )
  )
}

const isTyped = (name: string, operation: Operation, document: OpenApiDocument): boolean =>
  listOf(operation.parameters).some(
    (parameter) =>
      isRecord(parameter) &&
      parameter.in === 'path' &&
      parameter.name === name &&
      parameter.required === true &&
      isCompleteSchema(parameter.schema, document),
  )
