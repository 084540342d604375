import { isRecord, listOf, recordOf } from '../../base/record'
import type { OpenApiDocument, Operation, RequestBody } from '../document'
import type { EndpointLocation } from '../move-operation'
import { findOperation, operationParameters, parameterKey, withChangedOperation } from '../reading/operations'
import { dereference } from '../references/resolve-reference'
import { isInBody } from '../upgrade/request-20-to-30'
import { fitOperation } from './fit-operation'

/**
 * The document after an operation of it was sent in another way: with the parameters, the body and the answer that it
 * lacked, and the settings of its protocol. What one request can't know stays, as do the words of whoever described it.
 */
export function addWhatIsSent(
  document: OpenApiDocument,
  place: EndpointLocation,
  { summary, sent }: { summary: string | undefined; sent: Operation },
): OpenApiDocument {
  const found = findOperation(document, place)
  if (!found) throw new Error('Endpoint no longer exists.')
  const { operation } = found
  const { parameters = [], requestBody, responses, consumes, produces } = fitOperation(document, sent)
  const known = operationParameters(document, found)
  const hasBody = known.some(isInBody)
  const added = parameters.filter((parameter) =>
    isInBody(parameter)
      ? !hasBody
      : !known.some((other) => other.$ref || parameterKey(other) === parameterKey(parameter)),
  )
  const settings = Object.entries(sent).filter(([name]) => name.startsWith('x-'))
  return withChangedOperation(document, found, {
    ...operation,
    ...(summary && { summary }),
    ...(added.length > 0 && { parameters: [...listOf(operation.parameters), ...added] as typeof parameters }),
    ...(requestBody &&
      !hasBody && { requestBody: withMediaTypes(document, operation.requestBody, requestBody) }),
    ...(responses && withAnswers(operation, responses, produces)),
    ...(added.some(isInBody) && !operation.consumes && { consumes }),
    ...Object.fromEntries(settings.map(([name, value]) => [name, withSettings(operation[name], value)])),
  })
}

/** A status that is described, alone or with those like it, keeps its words. */
function withAnswers(operation: Operation, seen: NonNullable<Operation['responses']>, produces: unknown) {
  const known = operation.responses ?? {}
  const isNew = (status: string) => !known[status] && !known[`${status[0]}XX`]
  const added = Object.entries(seen).filter(([status]) => isNew(status))
  if (added.length === 0) return {}
  return {
    responses: { ...known, ...Object.fromEntries(added) },
    ...(produces !== undefined && !operation.produces && { produces }),
  }
}

/** What is said over a connection is one message, and no mixture of two. */
const ofMessage = /^(?:arguments|example|method|name|operationName|params|query|uri|variables)$/

const withSettings = (written: unknown, sent: unknown): unknown =>
  isRecord(sent)
    ? {
        ...Object.fromEntries(Object.entries(recordOf(written)).filter(([name]) => !ofMessage.test(name))),
        ...sent,
      }
    : sent

/** Described ones stay: a single body says less than their author. */
function withMediaTypes(
  document: OpenApiDocument,
  written: Operation['requestBody'],
  { content = {} }: RequestBody,
): RequestBody {
  const body = recordOf(dereference(written, document)) as RequestBody
  const missing = Object.keys(content).filter((type) => !Object.hasOwn(body.content ?? {}, type))
  if (written && missing.length === 0) return written
  return {
    ...body,
    content: { ...body.content, ...Object.fromEntries(missing.map((type) => [type, content[type]!])) },
  }
}
