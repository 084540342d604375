import { canonicalJson } from '../../base/canonical-json'
import { type JsonObject, recordOf } from '../../base/record'
import { uniqueName } from '../../base/unique-name'
import { sentFor } from './given'

export const componentPrefix = '#/components/schemas/'

export const nameOfSchema = (schema: JsonObject): string => {
  if (typeof schema.$ref === 'string') return schema.$ref.slice(componentPrefix.length)
  if (schema.type === 'array') return `${nameOfSchema(recordOf(schema.items))}List`
  const type = typeof schema.type === 'string' ? schema.type : 'Value'
  return type.charAt(0).toUpperCase() + type.slice(1)
}

/** Schemas with a name, to which others refer. */
export class NamedSchemas {
  readonly components = new Map<string, JsonObject>()

  /** A component of this name; one that says something else keeps the name, and this gets another. */
  named(name: string, schema: JsonObject): JsonObject {
    let told: string | undefined
    const isFree = (one: string) => {
      const known = this.components.get(one)
      if (known === undefined || known === schema) return true
      told ??= canonicalJson(schema)
      return canonicalJson(known) === told
    }
    const key = uniqueName(name.replace(/[^\w.-]/g, '_'), (one) => !isFree(one), '')
    this.components.set(key, schema)
    return { $ref: componentPrefix + key }
  }

  /** A component that may hold itself: while it is being written, it is referred to by its reference. */
  declared(name: string, tell: (reference: JsonObject) => void, write: () => JsonObject): JsonObject {
    const key = uniqueName(name.replace(/[^\w.-]/g, '_'), (one) => this.components.has(one), '')
    const reference = { $ref: componentPrefix + key }
    this.components.set(key, {})
    tell(reference)
    this.components.set(key, write())
    return reference
  }

  /** The schema itself where there is a reference to a component. */
  resolved(schema: JsonObject): JsonObject {
    const { $ref } = schema
    return typeof $ref === 'string' ? (this.components.get($ref.slice(componentPrefix.length)) ?? {}) : schema
  }

  /** The same, of which any part may be sent alone. */
  partial(schema: JsonObject): JsonObject {
    const { required, ...rest } = sentFor(this.resolved(schema))
    if (!required) return schema
    return typeof schema.$ref === 'string' ? this.named(`Partial${nameOfSchema(schema)}`, rest) : rest
  }
}
