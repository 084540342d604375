import { isRecord, type JsonObject } from '../../../base/record'
import { PROTOCOLS } from '../../../openapi/operation-protocol'
import { type ReferenceContext, referenceContext } from '../../../openapi/references/context'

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

/** A document with no more than tables can be made of: without its prose, examples and failures. */
export function tableSource(value: unknown, context: ReferenceContext = 'document'): unknown {
  const inside = (key: string, member: unknown) => tableSource(member, referenceContext(context, key, member))
  if (context === 'literal') return value
  if (Array.isArray(value)) return value.map((item, index) => inside(String(index), item))
  if (!isRecord(value)) return value
  const needed = Object.entries(value).filter(([key]) => {
    if (context === 'responseMap' && /^(?:[45]|default$)/.test(key)) return false
    if (isMap(context)) return true
    return key.startsWith('x-') ? usefulExtensions.has(key) : !besideData.has(key)
  })
  return Object.fromEntries(
    needed.map(([key, member]) => [key, inside(key, isMap(context) ? member : dataIn(key, member))]),
  )
}

function dataIn(key: string, member: unknown): unknown {
  if (key === 'parameters' && Array.isArray(member)) return member.filter(isBody)
  return key === 'content' && isRecord(member) ? oneForm(member) : member
}
