import { isRecord, type JsonObject } from '../../base/record'
import type { Steps } from '../../base/steps'
import {
  type MediaType,
  type OpenApiDocument,
  type Operation,
  type Parameter,
  type PathItem,
  setMember,
} from '../../openapi/document'
import { listOperations, withOperation } from '../../openapi/path-item'
import { stripDebugRequest } from '../../openapi/strip-debug-request'

/**
 * A document in progress as the viewer can draw it: without what the debugger keeps in operations, and with a schema
 * wherever one may be missing. What needs no change stays the same object, as most of a document does.
 */
export const normalizeSpecForPreview = remembered((document: OpenApiDocument): OpenApiDocument => {
  const { info, paths } = document
  const withInfo = isRecord(info) ? document : { ...document, info: {} }
  return isRecord(paths) ? withMember(withInfo, 'paths', mapValues(paths, normalPathItem)) : withInfo
})

/** Does most of it ahead: of a large document it takes too long for one go. */
export function* preparePreview({ paths }: OpenApiDocument): Steps<void> {
  for (const item of Object.values(isRecord(paths) ? paths : {})) {
    normalPathItem(item)
    yield
  }
}

const normalPathItem = remembered((item: PathItem) =>
  listOperations(item).reduce((whole, [method, operation]) => {
    const normal = normalOperation(operation)
    return normal === operation ? whole : withOperation(whole, method, normal)
  }, item),
)

function normalOperation(operation: Operation): Operation {
  const { parameters, requestBody, responses } = operation
  const hasNotes = 'x-korrindal-request' in operation || 'externalUrl' in operation
  let normal = hasNotes ? stripDebugRequest(operation) : operation
  if (Array.isArray(parameters) && parameters.some(lacksSchema)) {
    const whole = parameters.map((each) =>
      lacksSchema(each) ? { ...each, schema: { type: 'string' } } : each,
    )
    normal = { ...normal, parameters: whole }
  }
  if (requestBody) normal = withMember(normal, 'requestBody', withSchemas(requestBody))
  return isRecord(responses) ? withMember(normal, 'responses', mapValues(responses, withSchemas)) : normal
}

/** OpenAPI 2.0 puts the type beside the name, and allows no schema there. */
const lacksSchema = (parameter: Parameter) =>
  isRecord(parameter) && !(parameter.schema || parameter.content || parameter.$ref || parameter.type)

const withSchemas = <Body extends { content?: Record<string, MediaType> }>(body: Body): Body =>
  isRecord(body) && isRecord(body.content)
    ? withMember(
        body,
        'content',
        mapValues(body.content as Record<string, MediaType>, (media) =>
          isRecord(media) && !media.schema && !media.itemSchema && !media.$ref
            ? { ...media, schema: {} }
            : media,
        ),
      )
    : body

const withMember = <Holder extends object, Name extends keyof Holder>(
  holder: Holder,
  name: Name,
  value: Holder[Name],
): Holder => (holder[name] === value ? holder : { ...holder, [name]: value })

function mapValues<Value>(
  record: Record<string, Value>,
  change: (value: Value) => Value,
): Record<string, Value> {
  let changed = record
  for (const [name, value] of Object.entries(record)) {
    const next = change(value)
    if (next === value) continue
    if (changed === record) changed = { ...record }
    setMember(changed, name, next)
  }
  return changed
}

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
