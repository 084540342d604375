import { isRecord, type JsonObject, recordOf } from '../../base/record'
import { ownMember } from '../../openapi/document'
import { localKeys } from '../../openapi/references/local-reference'
import { follow, isReference } from '../../openapi/references/resolve-reference'
import { valuesOf } from './constraint-text'
import { displayValue } from './display-value'
import { hasFields, resolveViewSchema, subtypes } from './schema-fields'
import { schemaTypeLabel } from './schema-type'

export interface CompositionOption {
  label: string
  schema: JsonObject
  /** As it stands in the composition: mostly a reference. */
  written: unknown
}

const kinds = ['oneOf', 'anyOf', 'allOf'] as const
type CompositionKind = (typeof kinds)[number]

export const compositionKind = (schema: unknown): CompositionKind | undefined =>
  kinds.find((kind) => {
    const members = ownMember(schema, kind)
    return Array.isArray(members) && members.length > 0
  })

/**
 * The alternatives of a oneOf, an anyOf or a discriminator, each under the name that tells it best. Fields that stand beside them belong to
 * every one.
 */
export function compositionOptions(schema: unknown, document: unknown): CompositionOption[] {
  const kind = compositionKind(schema)
  if (!isRecord(schema) || kind === 'allOf') return []
  // A choice among values is told as one.
  if (kind && !hasFields(schema) && valuesOf(schema).length > 0) return []
  if (!kind) {
    return subtypes(schema).flatMap(({ value, written }) => {
      const target = follow(written, document)
      return isRecord(target) ? [{ label: value, schema: target, written }] : []
    })
  }
  const { propertyName } = recordOf(schema.discriminator)
  const { type, properties, patternProperties, required } = schema
  const shared = hasFields(schema) && { type, properties, patternProperties, required }
  return (schema[kind] as unknown[]).flatMap((member, index) => {
    const target = follow(member, document)
    if (!isRecord(target)) return []
    const label =
      mappingKey(schema, member) ??
      (typeof target.title === 'string' ? target.title : undefined) ??
      discriminatorValue(target, propertyName, document) ??
      componentName(member, document) ??
      simpleType(target) ??
      requiredNames(target) ??
      `Option ${index + 1}`
    return [{ label, schema: shared ? { allOf: [shared, target] } : target, written: member }]
  })
}

const mappingKey = (schema: JsonObject, member: unknown): string | undefined =>
  isReference(member)
    ? subtypes(schema).find(({ written }) => written.$ref === member.$ref)?.value
    : undefined

/** What the discriminator holds in this alternative: `{"kind": "cat", …}`. */
function discriminatorValue(
  schema: JsonObject,
  propertyName: unknown,
  document: unknown,
): string | undefined {
  if (typeof propertyName !== 'string') return undefined
  const properties = resolveViewSchema(schema, document)?.properties
  const property = resolveViewSchema(ownMember(properties, propertyName), document)
  const [value] = valuesOf(property ?? {})
  return value === undefined ? undefined : displayValue(value)
}

const componentName = (member: unknown, document: unknown): string | undefined =>
  isReference(member) ? localKeys(document, member.$ref)?.at(-1) : undefined

const simpleType = (schema: JsonObject): string | undefined =>
  typeof schema.type === 'string' && schema.type !== 'object' ? schemaTypeLabel(schema) : undefined

/** "Either a source or a type": the alternatives differ in what must be there. */
const requiredNames = ({ required }: JsonObject): string | undefined =>
  Array.isArray(required) && required.length > 0 ? required.join(', ') : undefined
