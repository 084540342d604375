import { isRecord, type JsonObject } from '../../../base/record'
import type { Steps } from '../../../base/steps'
import { uniqueName } from '../../../base/unique-name'
import { PROTOCOLS } from '../../../openapi/operation-protocol'
import { type ReferenceContext, referenceContext } from '../../../openapi/references/context'
import { byReferences, describedTables } from '../entities/extract-entities'

/** What documents say beside the data that they describe. */
const besideData: ReadonlySet<string> = new Set(
  (
    'description summary title example examples externalDocs tags servers security securitySchemes headers links ' +
    'encoding operationId termsOfService contact license securityDefinitions consumes produces schemes host basePath'
  ).split(' '),
)
const usefulExtensions: ReadonlySet<string> = new Set([
  ...['x-table-name', 'x-primary-key', 'x-unique', 'x-protocol'],
  ...PROTOCOLS.map((protocol) => `x-${protocol}`),
])
/** The author names what stands in these. */
const isMap = (context: ReferenceContext) => context === 'paths' || /Map$/.test(context)

/** Filters and pages are no data; in version 2.0 a body is a parameter. */
const isBody = (parameter: unknown) =>
  !isRecord(parameter) || parameter.in === undefined || ['body', 'formData'].includes(String(parameter.in))

/** The same data in another form makes no other table. */
function oneForm(content: JsonObject): JsonObject {
  const forms = Object.entries(content)
  const form = forms.find(([type]) => type.includes('json')) ?? forms[0]
  return form ? { [form[0]]: form[1] } : {}
}

/** A part of a document with no more than tables can be made of: without its prose, examples and failures. */
export function tableSource(value: unknown, context: ReferenceContext = 'document'): unknown {
  if (context === 'literal') return value
  if (Array.isArray(value)) {
    return value.map((item, index) => tableSource(item, referenceContext(context, String(index), item)))
  }
  if (!isRecord(value)) return value
  return Object.fromEntries(
    neededMembers(value, context).map(([key, member]) => [
      key,
      tableSource(member, referenceContext(context, key, member)),
    ]),
  )
}

/** The same of a whole document, whose operations and schemas take their time. */
export function* documentSource(
  value: unknown,
  context: ReferenceContext = 'document',
  levels = 3,
): Steps<unknown> {
  if (levels === 0 || !isRecord(value)) return tableSource(value, context)
  const source: JsonObject = {}
  for (const [key, member] of neededMembers(value, context)) {
    source[key] = yield* documentSource(member, referenceContext(context, key, member), levels - 1)
    yield
  }
  return source
}

function neededMembers(value: JsonObject, context: ReferenceContext): [string, unknown][] {
  const members = Object.entries(value).filter(([key]) => {
    if (context === 'responseMap' && /^(?:[45]|default$)/.test(key)) return false
    if (isMap(context)) return true
    return key.startsWith('x-') ? usefulExtensions.has(key) : !besideData.has(key)
  })
  return isMap(context) ? members : members.map(([key, member]) => [key, dataIn(key, member)])
}

function dataIn(key: string, member: unknown): unknown {
  if (key === 'parameters' && Array.isArray(member)) return member.filter(isBody)
  return key === 'content' && isRecord(member) ? oneForm(member) : member
}

interface PartialSource {
  source: JsonObject
  /** How many schemas are in it. */
  shown: number
  /** How many the document has. */
  all: number
}

/** Of a document that is too long even so: the schemas that most others refer to, as far as there is room. */
export function* mostReferencedSource(document: unknown, room: number): Steps<PartialSource> {
  const tables = yield* byReferences(document, yield* describedTables(document))
  const schemas = new Map<string, unknown>()
  let left = room
  for (const { name, schema } of tables) {
    yield
    const source = tableSource(schema, 'schema')
    const size = JSON.stringify({ [name]: source }).length
    if (size > left) continue
    left -= size
    // Bodies may be called like a schema, and like each other.
    schemas.set(
      uniqueName(name, (known) => schemas.has(known)),
      source,
    )
  }
  const source = { components: { schemas: Object.fromEntries(schemas) } }
  return { source, shown: schemas.size, all: tables.length }
}
