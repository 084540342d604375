import type { ValidateFunction } from 'ajv'
import { isRecord } from '../../../base/record'
import { createSchemaValidator } from '../../model/schemas/schema-validator'

const validator = createSchemaValidator()
const compiled = new WeakMap<object, ValidateFunction | undefined>()

/** A schema that no validator understands fits nothing. */
export function schemaFits(schema: unknown, value: unknown): boolean {
  if (!isRecord(schema)) return schema !== false
  if (!compiled.has(schema)) compiled.set(schema, compile(schema))
  try {
    return compiled.get(schema)?.(value) === true
  } catch {
    return false
  }
}

function compile(schema: object): ValidateFunction | undefined {
  try {
    const check = validator.compile(schema)
    // It would keep every schema it has ever seen.
    validator.removeSchema(schema)
    return check
  } catch {
    return undefined
  }
}
