import { isRecord, type JsonObject } from '../../base/record'
import type { Steps } from '../../base/steps'
import type { MediaType, OpenApiDocument, Operation, PathItem } from '../../openapi/document'
import { listOperations, withOperation } from '../../openapi/path-item'
import { stripDebugRequest } from '../../openapi/strip-debug-request'

/**
 * A document in progress as the viewer can draw it: without what the debugger keeps in operations, and with a schema
 * wherever one may be missing. Unchanged operations keep their objects from one version of the document to the next.
 */
export const normalizeSpecForPreview = remembered((document: OpenApiDocument): OpenApiDocument => {
  const { info, paths } = document
  return {
    ...document,
    info: isRecord(info) ? info : {},
    ...(isRecord(paths) && { paths: mapValues(paths, normalPathItem) }),
  }
})

/** Does most of it ahead: of a large document it takes too long for one go. */
export function* preparePreview({ paths }: OpenApiDocument): Steps<void> {
  for (const item of Object.values(isRecord(paths) ? paths : {})) {
    normalPathItem(item)
    yield
  }
}

const normalPathItem = remembered((item: PathItem) =>
  listOperations(item).reduce(
    (normal, [method, operation]) => withOperation(normal, method, normalOperation(operation)),
    item,
  ),
)

function normalOperation(operation: Operation): Operation {
  const normal = stripDebugRequest(operation)
  const { parameters, requestBody, responses } = normal
  if (Array.isArray(parameters)) {
    normal.parameters = parameters.map((parameter) =>
      // OpenAPI 2.0 puts the type beside the name, and allows no schema there.
      isRecord(parameter) && !['schema', 'content', '$ref', 'type'].some((name) => parameter[name])
        ? { ...parameter, schema: { type: 'string' } }
        : parameter,
    )
  }
  if (requestBody) normal.requestBody = withSchemas(requestBody)
  if (isRecord(responses)) normal.responses = mapValues(responses, withSchemas)
  return normal
}

const withSchemas = <Body extends { content?: Record<string, MediaType> }>(body: Body): Body =>
  isRecord(body) && isRecord(body.content)
    ? {
        ...body,
        content: mapValues(body.content as Record<string, MediaType>, (media) =>
          isRecord(media) && !media.schema && !media.itemSchema && !media.$ref
            ? { ...media, schema: {} }
            : media,
        ),
      }
    : body

const mapValues = <Value>(record: Record<string, Value>, change: (value: Value) => Value) =>
  Object.fromEntries(Object.entries(record).map(([name, value]) => [name, change(value)]))

/** Works out each object's result once, for as long as the object lives. */
function remembered<Value extends JsonObject>(work: (value: Value) => Value): (value: Value) => Value {
  const results = new WeakMap<Value, Value>()
  return (value) => {
    if (!isRecord(value)) return value
    const result = results.get(value) ?? work(value)
    results.set(value, result)
    return result
  }
}
