import { isRecord, type JsonObject } from '../../base/record'

const isMediaType = (name: string): boolean => /^[\w.+*-]+\/[\w.+*-]+/.test(name)

const exampleMembers = new Set(['summary', 'description', 'value', 'externalValue'])

const isExampleObject = (value: unknown): value is JsonObject =>
  isRecord(value) &&
  ('value' in value || 'externalValue' in value) &&
  Object.keys(value).every((key) => exampleMembers.has(key) || key.startsWith('x-'))

const asExample = (value: unknown): JsonObject => (isExampleObject(value) ? value : { value })

const asExamples = (named: JsonObject): JsonObject =>
  Object.fromEntries(Object.entries(named).map(([name, value]) => [name, asExample(value)]))

/**
 * 2.0 has no examples of request bodies, so people write them into extensions: "x-example" holds one for each media
 * type, "x-examples" several for each media type, or several by name for all of them.
 */
export function bodyExamples(parameter: JsonObject, mediaType: string): JsonObject {
  const { 'x-example': one, 'x-examples': several } = parameter
  if (isRecord(several)) {
    const own = several[mediaType]
    if (own !== undefined) {
      const isNamed = isRecord(own) && !isExampleObject(own) && Object.values(own).some(isExampleObject)
      return { examples: isNamed ? asExamples(own) : { default: asExample(own) } }
    }
    const named = Object.entries(several).filter(([name]) => !isMediaType(name))
    if (named.length > 0) return { examples: asExamples(Object.fromEntries(named)) }
  }
  return isRecord(one) && mediaType in one ? { example: one[mediaType] } : {}
}
