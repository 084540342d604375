import { tryJson } from '../../base/try-json'
import type { OpenApiDocument, Operation, Parameter, RequestBody } from '../../openapi/document'
import { type NamedBodies, withNamedBodies } from '../../openapi/edit/named-bodies'
import { groupBy } from '../../openapi/import/group-by'
import type { EndpointLocation } from '../../openapi/move-operation'
import { wholeOf } from '../../openapi/reading/whole-document'
import { dereference } from '../../openapi/references/resolve-reference'
import { withoutKnown } from '../../openapi/secrets/secrets-of-document'
import { stripDebugRequest } from '../../openapi/strip-debug-request'
import { bodySchema, describeParameters } from '../../request/model/describe-request'
import { mergeParameters } from '../../request/model/follow-document'
import { isFormType, parseFormRows } from '../../request/model/form-rows'
import { documentOperation, operationRequest } from '../../request/model/operation-request'
import { redactSecretKeys } from '../../request/model/redact-secrets'
import type { SavedDebugRequest } from '../../request/model/saved-debug-request'
import { withoutMark } from '../../request/model/sending/url-parameters'

/** What of a debugged request goes into the document. */
export interface SpecUpdate extends NamedBodies {
  summary: string
  parameters: boolean
  bodyExample: boolean
}

/**
 * The operation of the document with what the user has picked. Undefined when the body can't be an example.
 *
 * @param written as the document's text has them
 */
export function updatedOperation(
  { doc, op }: { doc: OpenApiDocument; op: Operation },
  source: EndpointLocation,
  request: Pick<SavedDebugRequest, 'url' | 'parameters' | 'values' | 'body' | 'bodyType' | 'documented'>,
  { summary, parameters, bodyExample, ...bodies }: SpecUpdate,
  secrets: Iterable<string> = [],
): Operation | undefined {
  const stored = stripDebugRequest(op)
  const { summary: _, ...untitled } = stored
  let operation: Operation = summary ? { ...stored, summary } : untitled
  if (parameters) operation = withDefinitions(doc, source, operation, request)
  operation = withNamedBodies(doc, operation, bodies)
  if (!bodyExample) return operation

  const example = withoutKnown(exampleOf(request), secrets)
  if (example === undefined) return undefined
  const mediaType = request.bodyType || 'application/json'
  if (doc.swagger === '2.0') return withExample20(doc, operation, mediaType, example)
  const body = dereference(operation.requestBody ?? {}, doc) as RequestBody
  const documented = dereference(body.content?.[mediaType] ?? {}, doc) as object
  const schema = bodySchema(request.body, mediaType)
  // A form of files alone has nothing to show.
  const saysNothing = isFormType(mediaType) && Object.keys(example as object).length === 0
  return {
    ...operation,
    requestBody: {
      ...body,
      content: { ...body.content, [mediaType]: { schema, ...documented, ...(!saysNothing && { example }) } },
    },
  }
}

/** 2.0 has no place for an example of a body; this extension is what people use. Forms have not even that. */
function withExample20(
  document: OpenApiDocument,
  operation: Operation,
  mediaType: string,
  example: unknown,
): Operation {
  const parameters = operation.parameters?.map((written) => {
    const parameter = dereference(written, document) as Parameter
    return parameter.in === 'body' ? { ...parameter, 'x-example': { [mediaType]: example } } : written
  })
  return { ...operation, ...(parameters && { parameters }) }
}

/** A number of a JSON text that would have other digits as an example: documents hold numbers as JavaScript does. */
export const inexactNumber = (json: string): string | undefined =>
  json
    .replace(/"(?:\\.|[^"\\])*"/g, '""')
    .match(/-?\d+(?:\.\d+)?/g)
    ?.find((number) => number.length > 15 && String(Number(number)) !== number)

/** Parameters that were not edited stay as the document writes them; what was typed as a value is no definition. */
function withDefinitions(
  document: OpenApiDocument,
  source: EndpointLocation,
  operation: Operation,
  request: Pick<SavedDebugRequest, 'url' | 'parameters' | 'values' | 'documented'>,
): Operation {
  const { parameters, documented } = request
  // What others have added since is not in the request, and stays.
  const now = operationRequest(wholeOf(document), source)?.parameters ?? []
  const isKnown = (parameter: Parameter) =>
    [...now, ...(documented?.parameters ?? [])].some(
      ({ in: place, name }) => place === parameter.in && name === parameter.name,
    )
  // Of the others only what an API could ask for, also where it stands in the address.
  const told = describeParameters(request)
  const edited = [
    ...parameters.filter((parameter) => isKnown(parameter) || told.includes(parameter)),
    ...told.filter((parameter) => !parameters.includes(parameter)),
  ].map(withoutMark)
  const changed = documentOperation(document, source, {
    ...operation,
    parameters: mergeParameters(edited, documented?.parameters, now),
  })
  const written = operation.parameters ?? []
  return {
    ...changed,
    ...(changed.parameters && {
      parameters: changed.parameters.map((parameter) => {
        if (written.includes(parameter)) return parameter
        const { example: _example, examples: _examples, ...definition } = parameter
        return definition
      }),
    }),
  }
}

/** Without members whose names promise a secret. */
function exampleOf({ body, bodyType }: Pick<SavedDebugRequest, 'body' | 'bodyType'>): unknown {
  if (!isFormType(bodyType)) return redactSecretKeys(tryJson(body))
  const fields = parseFormRows(body).filter(({ key, enabled, file }) => key && enabled && !file)
  const lists = [...groupBy(fields, ({ key }) => key)].map(([key, rows]) => {
    const values = rows.map(({ value }) => value)
    return [key, values.length > 1 ? values : values[0]]
  })
  return redactSecretKeys(Object.fromEntries(lists))
}
