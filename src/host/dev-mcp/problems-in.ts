import type { ValidateFunction } from 'ajv'
import type { JsonObject } from '../../base/record'
import { createSchemaValidator } from '../../request/model/schemas/schema-validator'

const checks = new WeakMap<JsonObject, ValidateFunction>()

/** What is wrong with a value that an agent has written, in words that let it write a better one. */
export function problemsIn(value: unknown, schema: JsonObject): string[] {
  const check = checks.get(schema) ?? createSchemaValidator().compile(schema)
  checks.set(schema, check)
  if (check(value)) return []
  return check.errors!.map(({ instancePath, message, params }) => {
    const detail = params.additionalProperty ?? params.allowedValues?.join(', ')
    return `${instancePath.slice(1) || 'arguments'} ${message}${detail === undefined ? '' : `: ${detail}`}`
  })
}
