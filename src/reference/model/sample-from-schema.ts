import { isRecord, type JsonObject } from '../../base/record'
import { follow } from '../../openapi/references/resolve-reference'
import { compositionOptions } from './composition'
import { allowedValues } from './constraint-text'
import { resolveViewSchema } from './schema-fields'

const deepest = 6
/** Schemas that use each other many times over would else grow a sample without end. */
const mostSchemas = 1000

const textsByFormat = new Map<unknown, string>([
  ['date-time', '2026-01-01T00:00:00Z'],
  ['date', '2026-01-01'],
  ['email', 'anna@example.com'],
  ['uuid', '3fa85f64-5717-4562-b3fc-2c963f66afa6'],
])

/** A value as the schema describes it, to be read beside its fields. Null where nothing can be said. */
export function sampleFromSchema(schema: unknown, document: unknown): unknown {
  let schemasLeft = mostSchemas

  /** `around`: what holds it. A schema within itself says nothing new. */
  function sampleOf(unresolved: unknown, around: readonly unknown[]): unknown {
    if (schemasLeft-- <= 0 || around.length > deepest) return null
    const source = follow(unresolved, document)
    const schema = resolveViewSchema(unresolved, document)
    if (!schema || around.includes(source)) return null
    const stated = statedValue(schema)
    if (stated !== undefined) return stated
    const inner = [...around, source]
    const [alternative] = compositionOptions(schema, document)
    if (alternative) return sampleOf(alternative.schema, inner)

    const type = [schema.type].flat().find((name) => name !== 'null')
    if (type === 'array') {
      const item = sampleOf(schema.items, inner)
      return item === null ? [] : [item]
    }
    if (type === 'object' || isRecord(schema.properties)) {
      const properties = Object.entries(isRecord(schema.properties) ? schema.properties : {})
      return Object.fromEntries(
        properties
          .slice(0, Math.max(0, schemasLeft))
          .map(([name, property]) => [name, sampleOf(property, inner)]),
      )
    }
    if (type === 'integer' || type === 'number') return schema.format === 'int64' ? 1234567890 : 0
    if (type === 'boolean') return true
    return textsByFormat.get(schema.format) ?? 'string'
  }
  return sampleOf(schema, [])
}

const statedValue = (schema: JsonObject): unknown =>
  [
    schema.example,
    Array.isArray(schema.examples) ? schema.examples[0] : undefined,
    schema.default,
    allowedValues(schema)[0],
  ].find((value) => value !== undefined)
