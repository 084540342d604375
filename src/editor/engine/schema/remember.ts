import type { JsonObject } from '../../../base/record'

/** Remembers what was worked out for a schema within its root schema, for as long as both live. */
export function rememberPerSchema<Value>(work: (schema: JsonObject, root: JsonObject) => Value) {
  const roots = new WeakMap<JsonObject, WeakMap<JsonObject, { value: Value }>>()
  return (schema: JsonObject, root: JsonObject): Value => {
    const schemas = roots.get(root) ?? new WeakMap()
    roots.set(root, schemas)
    const known = schemas.get(schema) ?? { value: work(schema, root) }
    schemas.set(schema, known)
    return known.value
  }
}
