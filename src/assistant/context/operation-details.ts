import type { OpenApiDocument } from '../../openapi/document'
import { parseOperationRef } from '../../openapi/operation-ref'
import { findOperation } from '../../openapi/reading/operations'
import { publicProse } from '../../openapi/secrets/text'
import { callDetails } from '../../reference/model/markdown/call-details'
import { createSchemaWriter } from '../../reference/model/markdown/schema-writer'
import { describeOperation } from '../../reference/model/operations'
import { compareStatus } from '../../reference/model/response-status'

const longestOperation = 5000
const longestOperations = 16_000
const longestSchemas = 12_000

/**
 * What a caller has to know of operations: who may call them, their parameters and bodies, and what comes back. The
 * schemas that several share are told once. As many from the start as have room.
 *
 * @param refs "METHOD /path", the most important first
 */
export function operationDetails(document: OpenApiDocument, refs: readonly string[]): string {
  const translate = (english: string) => english
  const schemas = createSchemaWriter(document, translate)
  const told: string[] = []
  let left = longestOperations
  for (const ref of refs) {
    const place = parseOperationRef(ref)
    const found = place && findOperation(document, place)
    if (!found) continue
    const operation = describeOperation(document, found)
    const lines = callDetails(operation, { document, translate, schemas }).flatMap((block) =>
      block.split('\n'),
    )
    const statuses = [...operation.responses.keys()].sort(compareStatus)
    const text = [`# ${ref}`, `Answers: ${statuses.join(', ') || 'not told'}`, ...lines]
      .filter(Boolean)
      .join('\n')
    left -= Math.min(text.length, longestOperation)
    if (left < 0) break
    told.push(wholeLines(text, longestOperation))
  }
  const named = schemas.sections(longestSchemas).map(({ markdown }) => markdown.replace(/\n{2,}/g, '\n'))
  return publicProse([told.join('\n\n'), wholeLines(named.join('\n\n'), longestSchemas)].join('\n\n').trim())
}

/** Half a line could tell something wrong. */
const wholeLines = (text: string, limit: number): string =>
  text.length > limit ? `${text.slice(0, text.lastIndexOf('\n', limit))}\n…` : text
