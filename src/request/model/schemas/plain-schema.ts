import type { JsonObject } from '../../../base/record'
import { upgradeSchema } from '../../../openapi/upgrade/schema-30-to-31'

/** A schema object, its inner schemas done, without the spellings of OpenAPI 3.0, which no validator reads. */
export function plainSchema(schema: JsonObject): JsonObject {
  const { nullable, ...plain } = upgradeSchema(schema, [])
  return plain
}
